import { expect, test } from 'vitest'
import { commandsIn } from './command-line.ts'

test.each([
  ['cd app && sudo -u app nohup ./run.sh stop >log 2>&1; \\cp -a x y | /bin/cat', ['cd', './run.sh', 'cp', 'cat']],
  ['kill -9 $(ps -ef | grep "[a]pp.jar") # mv', ['kill']],
  ['if [ -f a ]; then mv a b; fi', ['[', 'mv']],
  ['[[ -f 备份 ]] && LANG=C env A=b 部署.sh', ['[[', '部署.sh']],
  ['A=b', ['']],
  ['cat <<END >a\nrm x\nEND', ['cat']],
  // nobody knows what else such lines start
  ["mv a b; echo 'open", ['mv', 'echo', '?']],
  ['fi', ['?']],
])('%s starts %j', (line, programs) => {
  expect(commandsIn(line).map(({ program }) => program)).toEqual(programs)
})
