/**
 * For the Node that runs the main process. Left alone, it keeps up to 128 MB for objects that are gone at once, and
 * fills them whenever terminals print much; with 16 MB that costs a tenth more time.
 */
export const NODE_FLAGS = ['--max-semi-space-size=8']
