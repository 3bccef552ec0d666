/*
 * Builds, counts and frees many binary trees of four depths while one large tree stays allocated.
 */
#include <stdio.h>
#include <stdlib.h>

struct node {
  struct node *left, *right;
};

static struct node *grow(int depth) {
  /* Zeroed memory leaves both children null, which count and end rely on at the leaves. */
  struct node *node = calloc(1, sizeof *node);
  if (depth > 0) {
    node->left = grow(depth - 1);
    node->right = grow(depth - 1);
  }
  return node;
}

static long count(const struct node *node) {
  return 1 + (node->left ? count(node->left) : 0) + (node->right ? count(node->right) : 0);
}

static void end(struct node *node) {
  if (node->left) end(node->left);
  if (node->right) end(node->right);
  free(node);
}

int main(void) {
  struct node *lasting = grow(18);
  for (int depth = 4; depth < 19; depth += 4) {
    long total = 0;
    /* Deeper trees are made less often: 65,536 of depth 4 with 31 nodes, but 16 of depth 16. */
    for (int i = 0; i < 1 << (20 - depth); i++) {
      struct node *tree = grow(depth);
      total += count(tree);
      end(tree);
    }
    printf("%d %ld\n", depth, total);
  }
  printf("%ld\n", count(lasting));
  end(lasting);
}
