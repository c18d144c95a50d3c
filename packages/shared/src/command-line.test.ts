import { expect, test } from 'vitest'
import { commandsIn } from './command-line.ts'

test.each([
  ['cd app && sudo -u app nohup ./run.sh stop >log 2>&1; \\cp -a x y | /bin/cat', ['cd', './run.sh', 'cp', 'cat']],
  ['kill -9 $(ps -ef | grep "[a]pp.jar") # mv', ['kill']],
  ['if [ -f a ]; then mv a b; fi', ['[', 'mv']],
  ['[[ -f 备份 ]] && LANG=C env A=b 部署.sh', ['[[', '部署.sh']],
  ['timeout 60 ./run; ls | xargs -n 1 rm -r; sudo -i', ['./run', 'ls', 'rm', 'sudo']],
  ['A=b', ['']],
  ['cat <<END >a\nrm x\nEND', ['cat']],
  // nobody knows what else such lines start
  ["mv a b; echo 'open", ['mv', 'echo', '?']],
  ['fi', ['?']],
])('%s starts %j', (line, programs) => {
  expect(commandsIn(line).map(({ program }) => program)).toEqual(programs)
})

test('says how each one runs, and into which files it prints', () => {
  const commands = commandsIn('cd app && (./a; ./b >"$LOG") &>all & ls | wc 2>/dev/null <list')
  expect(commands.map(({ runs, writes }) => [runs, ...writes])).toEqual([
    ['in background'],
    ['in background', 'all'],
    ['in background', 'all', '"$LOG"'],
    ['apart'],
    ['apart', '/dev/null'],
  ])
})
