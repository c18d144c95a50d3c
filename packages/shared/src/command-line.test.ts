import { expect, test } from 'vitest'
import { commandsIn, conditionOf } from './command-line.ts'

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

test.each([
  ['[ -f .env ] && source .env', '[ -f .env ]'],
  ['test -d logs && rm -r logs && mkdir logs', 'test -d logs'],
  ['[[ -f 备份 ]] && cat 备份 | sh', '[[ -f 备份 ]]'],
  ['test -f app.jar', undefined],
  ['[ -f a ] && [ -f b ]', undefined],
  ['! [ -f a ] && ./a', undefined],
  ['[ -f a ] || ./a', undefined],
  ['[ "$(git pull)" = new ] && ./a', undefined],
  ['[ -f a ] && ./a; ./b', undefined],
  ['cd a && ./b', undefined],
])('%s does nothing without %s', (line, condition) => expect(conditionOf(line)).toBe(condition))
