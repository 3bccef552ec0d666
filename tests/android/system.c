// What apps use of the system's own libraries: the log, the files in the package, and a name of the C library.
#include <dirent.h>
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>

int *__errno(void) { return &errno; }

int __android_log_write(int priority, const char *tag, const char *text) {
  (void)tag;
  FILE *to = priority == 4 ? stdout : stderr;  // 4: information
  fprintf(to, "%s\n", text);
  fflush(to);
  return 1;
}

static const char *assetPath(char *path, size_t size, const char *name) {
  const char *folder = getenv("ASSETS");
  snprintf(path, size, "%s/%s", folder ? folder : "assets", name);
  return path;
}

FILE *AAssetManager_open(void *manager, const char *name, int mode) {
  (void)manager, (void)mode;
  char path[4096];
  struct stat status;
  if (stat(assetPath(path, sizeof path, name), &status) || !S_ISREG(status.st_mode)) return 0;
  return fopen(path, "rb");
}
int AAsset_read(FILE *asset, void *to, size_t limit) { return (int)fread(to, 1, limit, asset); }
long AAsset_getLength64(FILE *asset) {
  struct stat status;
  return fstat(fileno(asset), &status) ? -1 : status.st_size;
}
void AAsset_close(FILE *asset) { fclose(asset); }

// Folders are not listed, and one that does not exist is empty.
struct folder {
  DIR *names;
  char path[4096];
};
struct folder *AAssetManager_openDir(void *manager, const char *name) {
  (void)manager;
  struct folder *folder = malloc(sizeof *folder);
  folder->names = opendir(assetPath(folder->path, sizeof folder->path, name));
  return folder;
}
const char *AAssetDir_getNextFileName(struct folder *folder) {
  struct dirent *entry;
  while (folder->names && (entry = readdir(folder->names))) {
    if (entry->d_type == DT_REG) return entry->d_name;
  }
  return 0;
}
void AAssetDir_close(struct folder *folder) {
  if (folder->names) closedir(folder->names);
  free(folder);
}
