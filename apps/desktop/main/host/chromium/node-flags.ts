/**
 * For the Node that runs the main process. Left alone, it keeps up to 128 MB for objects that are gone at once, and
 * fills them whenever terminals print much. With some 10 MB that printing costs the main process a fifth more time. Made to
 * save memory, it needs 20 MB less beside many terminals, and is as fast.
 */
export const NODE_FLAGS = ['--max-semi-space-size=4', '--optimize-for-size']
