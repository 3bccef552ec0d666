// What apps use of the system's own libraries: the log, and the files in the package.
#include <stdio.h>
#include <stdlib.h>

int __android_log_write(int priority, const char *tag, const char *text) {
  (void)tag;
  FILE *to = priority == 4 ? stdout : stderr;  // 4: information
  fprintf(to, "%s\n", text);
  fflush(to);
  return 1;
}

struct asset {
  long size;
  char *bytes;
};

struct asset *AAssetManager_open(void *manager, const char *name, int mode) {
  (void)manager, (void)mode;
  char path[4096];
  const char *folder = getenv("ASSETS");
  snprintf(path, sizeof path, "%s/%s", folder ? folder : "assets", name);
  FILE *file = fopen(path, "rb");
  if (!file) return 0;
  struct asset *asset = malloc(sizeof *asset);
  fseek(file, 0, SEEK_END);
  asset->size = ftell(file);
  rewind(file);
  asset->bytes = malloc(asset->size + 1);
  asset->size = fread(asset->bytes, 1, asset->size, file);
  fclose(file);
  return asset;
}

long AAsset_getLength64(struct asset *asset) { return asset->size; }
const void *AAsset_getBuffer(struct asset *asset) { return asset->bytes; }
void AAsset_close(struct asset *asset) {
  free(asset->bytes);
  free(asset);
}
