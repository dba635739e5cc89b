/*
 * Derives the paths of files beside a model file and keeps the list of loaded models under one
 * lock.
 */
#include "models/src/set/model_files.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <mutex>

namespace yra::models {

namespace {

std::mutex listLock;
std::map<std::string, const drov_ox_model_t *> *model_name_map = nullptr;  // by file name; never destroyed

}  // namespace

std::string siblingOf(std::string modelFile, const char *ending) {
  // With "net.bin" and ".key" the result is "net.key". The minimum keeps the size from wrapping
  // below zero for a shorter name, of which only the ending is left.
  modelFile.resize(modelFile.size() - std::min<size_t>(modelFile.size(), 4));
  return modelFile + ending;
}

std::optional<std::string> keyBeside(const std::string &modelFile) {
  std::ifstream file(siblingOf(modelFile, ".key"));
  if (!file) return std::nullopt;
  std::string key;
  // The key stays empty here and is still returned, so the caller can tell this from a file that
  // doesn't open.
  if (!std::getline(file, key)) printf("key file is empty or unreadable\n");
  return key;
}

void listModel(const char *file, const drov_ox_model_t *model) {
  const std::lock_guard<std::mutex> guard(listLock);
  if (!model_name_map) model_name_map = new std::map<std::string, const drov_ox_model_t *>;
  (*model_name_map)[file] = model;
}

void unlistModel(const drov_ox_model_t *model) {
  const std::lock_guard<std::mutex> guard(listLock);
  if (!model_name_map) return;
  // The map is keyed by file name, so finding a model takes a full walk, which also removes it
  // under several names.
  for (auto entry = model_name_map->begin(); entry != model_name_map->end();) {
    entry = entry->second == model ? model_name_map->erase(entry) : std::next(entry);
  }
}

Names listedModels() {
  const std::lock_guard<std::mutex> guard(listLock);
  Names files;
  if (!model_name_map) return files;
  for (const auto &entry : *model_name_map) files.push_back(entry.first);
  return files;
}

}  // namespace yra::models
