/** Input, output and errors. */
const STANDARD_HANDLES = 3

/**
 * Closes every open file from the given number on, then becomes the program that follows. A variable that happens to
 * be in the environment would be passed on with its new value, hence the unlikely name.
 */
const CLOSE_AND_START = `
for PELORA_HANDLE in /proc/$$/fd/*; do
  PELORA_HANDLE=\${PELORA_HANDLE##*/}
  ((PELORA_HANDLE < $1)) || exec {PELORA_HANDLE}>&-
done
exec "\${@:2}"`

/**
 * Whatever is started gets only the handles that are meant for it. On Linux every new process inherits the other end
 * of each open terminal: it could type there, and would keep those programs alive. `handles` counts from 0.
 *
 * Every start of a program goes through here: `spawn(...withOwnHandles(program, args), options)`.
 */
export function withOwnHandles(
  program: string,
  args: readonly string[],
  handles = STANDARD_HANDLES,
): [program: string, args: string[]] {
  if (process.platform !== 'linux') return [program, [...args]]
  // no start file of the user's runs in between: bash would take a pipe of Node's for a login from elsewhere
  return ['bash', ['--norc', '-pc', CLOSE_AND_START, 'pelora', String(handles), program, ...args]]
}
