import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { canServe } from '../../../test/support/real-server/real-server.ts'
import { backupRestoreOf } from '../run/backup-command.ts'
import { COPY_ERROR_RE } from '../run/copy-command.ts'
import { keepReplaced, safeRestore } from '../run/restore.ts'
import {
  findArtifact,
  findArtifactFromBuildLog,
  findWritten,
  projectListing,
  readBuildScript,
  resolveArtifactPattern,
} from './artifact.ts'
import { runLocal } from './local-build.ts'
import { detectProjectProfile, profileSummary } from './project.ts'

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'deploy-project-'))
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

/** Makes files with a text, each newer than the one before it. A name that ends in `/` makes a folder. */
function project(...files: readonly (string | readonly [name: string, content: unknown])[]): void {
  for (const [place, file] of files.entries()) {
    const [name, content] = typeof file === 'string' ? [file, 'x'] : file
    const path = join(root, name)
    mkdirSync(name.endsWith('/') ? path : dirname(path), { recursive: true })
    if (!name.endsWith('/')) writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
    utimesSync(path, 1000 + place, 1000 + place)
  }
}

const inRoot = (path: string | undefined) => path?.slice(root.length + 1)
const written = async (since: number) =>
  (await findWritten(root, detectProjectProfile(root), since)).map(({ path }) => inRoot(path))
const manifest = (content: unknown) => ['package.json', content] as const
const page = (content: string) => ['index.html', content] as const

const vite = { scripts: { build: 'vite build' }, devDependencies: { vite: '8', vue: '3' } }

describe('the profile of', () => {
  test.each([
    ['nothing', [], { kind: 'unknown', artifactKind: 'unknown' }],
    [
      'Vite before its first build',
      [manifest(vite)],
      { kind: 'frontend', label: '前端（Vite + Vue）', buildCmd: 'npm run build', artifactPath: 'dist' },
    ],
    [
      'a framework that builds elsewhere',
      [manifest({ dependencies: { next: '1' } }), 'build/index.html'],
      { artifactPath: 'build', buildCmd: undefined },
    ],
    ['a package in its output', [manifest(vite), 'dist/site.zip'], { kind: 'frontend', artifactKind: 'file' }],
    ['pnpm', [manifest(vite), 'pnpm-lock.yaml'], { buildCmd: 'pnpm run build' }],
    ['mixed lock files', [manifest(vite), 'pnpm-lock.yaml', 'package-lock.json'], { buildCmd: 'npm run build' }],
    ['yarn', [manifest({ scripts: { 'build:prod': 'x' } }), 'yarn.lock'], { buildCmd: 'yarn run build:prod' }],
    ['a broken manifest', [manifest('{')], { label: 'Node 项目', artifactKind: 'unknown' }],
    ['a site with a manifest', [manifest({}), 'index.html'], { label: '静态站点（无需构建）', artifactPath: '.' }],
    [
      'a service with pages of its own',
      [manifest({ scripts: { start: 'node app.js' } }), 'app.js', 'public/index.html'],
      { label: 'Node 项目', artifactKind: 'unknown' },
    ],
    ['Maven beside a manifest', ['pom.xml', manifest(vite)], { kind: 'frontend' }],
    ['Maven', ['pom.xml', 'mvnw', 'build.gradle'], { buildCmd: './mvnw -DskipTests package', artifactPath: 'target' }],
    ['Gradle', ['build.gradle.kts'], { buildCmd: 'gradle bootJar', artifactPath: 'build/libs' }],
    [
      'a build script',
      ['build.sh', 'requirements.txt', 'target/a.jar', 'dist/index.html'],
      { kind: 'maven', buildCmd: 'build.sh', artifactKind: 'file', artifactPath: 'target' },
    ],
    ['a script that deploys', ['my-Deploy.py'], { kind: 'unknown', buildCmd: 'python my-Deploy.py' }],
    ['Python', ['requirements.txt', 'Dockerfile'], { kind: 'python' }],
    ['a plain site', ['index.html'], { kind: 'frontend', artifactPath: '.' }],
    ['an archive alone', ['build/a.tar.gz'], { kind: 'unknown', artifactKind: 'file', artifactPath: 'build' }],
  ] as const)('%s', (_what, files, profile) => {
    project(...files)
    expect(detectProjectProfile(root)).toMatchObject(profile)
  })

  test('a project offers its scripts, also when nothing else is known of it', () => {
    project(...Array.from({ length: 50 }, (_, count) => `run${count + 10}.sh`))
    const profile = detectProjectProfile(root)
    expect(profile.scriptOptions).toHaveLength(40)
    expect(profileSummary(profile)).toBe('')
    expect(detectProjectProfile('').scriptOptions).toBeUndefined()
  })
})

describe.skipIf(process.platform === 'win32')('a foreign project', () => {
  test('freezes nothing with files that are none', () => {
    for (const name of ['package.json', 'index.html']) symlinkSync('/dev/zero', join(root, name))
    expect(detectProjectProfile(root)).toMatchObject({ label: 'Node 项目', artifactKind: 'unknown' })
  })

  test('runs nothing by the name of a script, and that script whatever its name', async () => {
    const name = '打包 build $(touch ran);touch ran;.sh'
    project([name, 'echo built'], '-build.sh', 'a\nbuild.sh')
    const { buildCmd = '', scriptOptions } = detectProjectProfile(root)
    expect(scriptOptions).toHaveLength(1)
    const { signal } = new AbortController()
    const lines: string[] = []
    const build = { folder: root, environment: process.env, onLine: (line: string) => lines.push(line) }
    expect(await runLocal({ signal }, { ...build, command: buildCmd })).toEqual({ ok: true, code: 0 })
    expect(lines).toEqual(['built'])
    expect(readdirSync(root)).not.toContain('ran')
  })
})

describe('the artefact', () => {
  const found = () => inRoot(findArtifact(root, detectProjectProfile(root))?.path)

  test.each([
    ['is the jar that runs', ['pom.xml', 'target/shop.jar', 'target/shop-sources.jar'], 'target/shop.jar'],
    [
      'is not the jar without its libraries',
      ['build.gradle', 'build/libs/a.jar', 'build/libs/a-plain.jar'],
      'build/libs/a.jar',
    ],
    ['is a built site, not an archive for its visitors', [manifest(vite), 'dist/index.html', 'dist/a.zip'], 'dist'],
    ['is the same without a manifest', ['build.sh', 'dist/index.html', 'dist/a.zip'], 'dist'],
    ['is not what a front end is built from', [manifest(vite), 'index.html', 'src/keys.json'], undefined],
    ['is not the template of a front end', [manifest(vite), 'public/index.html'], undefined],
    ['is not the sources of a service', ['pom.xml', 'index.html'], undefined],
    ['is not the template of a compiled service', ['go.mod', 'index.html'], undefined],
    ['is no page that asks for its sources', [page('<script type="module" src="/src/main.ts">')], undefined],
    [
      'is no page without its program',
      [manifest({ scripts: { build: 'webpack' } }), ['public/index.html', '<div id="root"></div>']],
      undefined,
    ],
    ['is no part of a project whose tools lie above it', [manifest({}), 'vite.config.ts', 'index.html'], undefined],
    ['is no page with tags for its tool', ['manage.py', page('{% load static %}')], undefined],
    ['is no page with a header', [page('---\nlayout: home\n---')], undefined],
    ['is a plain page with its own programs', [page('<script src="vue.js"></script>{{ name }}')], ''],
    [
      'is a site in its languages, not their archive',
      ['dist/de/index.html', 'dist/en/index.html', 'dist/a.zip'],
      'dist',
    ],
    [
      'is the folder of a program that needs it',
      ['pom.xml', 'target/a.jar', 'target/quarkus-app/quarkus-run.jar'],
      'target/quarkus-app',
    ],
    ['is what was made of the pages', ['_config.yml', 'index.html', '_site/index.html'], '_site'],
    ['is not the jar of the tests', ['pom.xml', 'target/shop.jar', 'target/shop-tests.jar'], 'target/shop.jar'],
    ['is the web archive, not its pages', ['pom.xml', 'target/a.war', 'target/a/index.html'], 'target/a.war'],
    ['is the newest one', ['pom.xml', 'target/b.jar', 'target/a.jar'], 'target/a.jar'],
    ['is the site of a front end', [manifest({ dependencies: { vite: '8' } }), 'dist/index.html', 'out/a.jar'], 'dist'],
    ['is the whole plain site', ['index.html', 'public/index.html'], ''],
    ['is a package beside the sources', ['deploy_20261020/run.py', 'src/index.html'], 'deploy_20261020'],
    ['is a folder of its own for each build', ['dist/20261020/', 'dist/20261021/'], 'dist/20261021'],
    ['is not the pages of a service alone', [manifest({ main: 'app.js' }), 'app.js', 'public/index.html'], undefined],
    ['is nowhere', ['dist/assets/', 'readme.md'], undefined],
  ] as const)('%s', (_what, files, path) => {
    project(...files)
    expect(found()).toBe(path)
  })

  test.each([
    [
      'in a part of the project',
      [manifest({}), 'packages/web/index.html', 'packages/web/dist/index.html'],
      ['packages/web/dist'],
    ],
    [
      'below its name',
      [manifest({}), 'dist/shop/browser/index.html', 'dist/coverage/index.html'],
      ['dist/shop/browser'],
    ],
    [
      'as the one module that runs',
      ['pom.xml', 'app/target/a.jar', 'app/target/a.jar.original', 'lib/target/b.jar'],
      ['app/target/a.jar'],
    ],
    ['more than once', [manifest({}), 'a/dist/index.html', 'b/dist/index.html'], ['a/dist', 'b/dist']],
    ['nowhere', [manifest({}), 'web/index.html', 'node_modules/a/dist/index.html'], []],
  ] as const)('was written by the build %s', async (_what, files, paths) => {
    project(...files)
    expect([(await written(0)).toSorted(), await written(Date.now())]).toEqual([paths, []])
  })

  test('was written once, though links lead there as well, and up again', async () => {
    project('web/dist/index.html')
    symlinkSync(join(root, 'web'), join(root, 'current'), 'junction')
    symlinkSync(root, join(root, 'web/up'), 'junction')
    expect(await written(0)).toEqual(['web/dist'])
  })

  test('is looked for while terminals go on', async () => {
    project('a/b/c/dist/index.html')
    const seen: string[] = []
    const search = written(0).then(() => seen.push('found'))
    setImmediate(() => seen.push('terminal'))
    await search
    expect(seen).toEqual(['terminal', 'found'])
  })

  test('is what the build itself named, the deepest path first', () => {
    project('dist/v1/a', 'release-7/', 'my app/out/')
    const named = (log: string) => inRoot(findArtifactFromBuildLog(root, log)?.path)
    expect(named('输出目录：dist\r\n成果物: dist/v1/，\r\ndone')).toBe('dist/v1')
    expect(named('packing release-7 now')).toBe('release-7')
    expect(named('输出目录: "my app/out"')).toBe('my app/out')
    expect(named(`部署包位置: ${join(root, 'dist')}`)).toBe('dist')
    expect(named('成果物: %date%\n成果物: \\tmp\n成果物: /tmp\nartifact: dist')).toBeUndefined()
  })

  test('is what a pattern names, inside the project only', () => {
    project('out/app-1/', 'out/app-2/', 'out/app-0/', '.output/public/', 'a/b/c/d/e/f')
    const match = (pattern: string) => inRoot(resolveArtifactPattern(root, pattern)?.path)
    expect(match('./out/APP-*')).toBe('out/app-0')
    expect(match('out/*2')).toBe('out/app-2')
    expect(match('.output/public/')).toBe('.output/public')
    for (const pattern of ['a/b/c/d/e/*', '../*', 'out/../../*', '..', 'out/app*pp-1', '']) {
      expect(match(pattern), pattern).toBeUndefined()
    }
  })

  test('can be told from the build script, also from a Chinese Windows', () => {
    project('tools/pack.bat', 'dist/', '.git/')
    writeFileSync(join(root, 'tools/pack.bat'), Buffer.from([0xc4, 0xe3, 0xba, 0xc3]))
    expect(readBuildScript(root, 'cmd /c .\\tools\\pack.bat release')).toEqual({ name: 'pack.bat', text: '你好' })
    expect(readBuildScript(root, 'python pack.py')).toBeUndefined()
    expect(projectListing(root)).toBe('dist/\ntools/')
  })
})

describe('a backup', () => {
  test.each([
    ['mv /srv/app/* /bak/v1/', 'mv /bak/v1/* /srv/app'],
    ['cp -af  /srv/app/. /bak/v1/', 'cp -af  /bak/v1/. /srv/app/'],
    ['cp -f app.jar bak/app-v1.jar', 'cp -f bak/app-v1.jar app.jar'],
    ["mv '/srv/my app'/* /bak/v1/", "mv /bak/v1/* '/srv/my app'"],
    ['mkdir -p bak && cp -a conf bak/conf', 'cp -a bak/conf conf'],
    ['cd app && cp -a * ../bak/', 'cd app && cp -a ../bak/* .'],
    ['cd /srv && sudo mkdir -p bak && sudo cp -a app bak/', 'cd /srv && sudo cp -a bak/ app'],
    ['mv app old && mkdir app', 'mv old app'],
    ['cp a b && rm a', undefined],
    ['rm -rf b && cp -a a b', undefined],
    ['cp -a $APP b', undefined],
    ['cp -r !(logs) b', undefined],
    ['cp a b c', undefined],
    ['cp -r a', undefined],
    ['rsync a b', undefined],
  ])('%s is undone by %s', (command, restore) => expect(backupRestoreOf(command)).toBe(restore))

  /** All files below the folder with their texts. */
  const filesIn = (folder: string) =>
    Object.fromEntries(
      readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name))
        .map((file) => [file.slice(join(root, folder).length + 1), readFileSync(file, 'utf8')]),
    )

  test.for([
    ['bash', 'bash'],
    ['dash', 'dash'],
    ['ash', 'busybox sh'],
  ] as const)('is joined by all that a restore writes over, and by nothing else: %s', ([kind, shell], { skip }) => {
    skip(!canServe(kind), 'it is not installed')
    const names = ['same', 'changed', 'deep/new name.txt', 'Windows\\\\file.txt', '新.html', '-n', 'two\nlines/x']
    project(...names.map((name) => [`bak-1/${name}`, 'old'] as const), ['bak-1/gone', 'old'])
    project(...names.map((name) => [`live/${name}`, name === 'same' ? 'old' : 'new'] as const), ['live/later', 'new'])
    for (const [target, link] of [
      ['same', 'live/link'],
      ['elsewhere', 'bak-1/link'],
    ] as const) {
      symlinkSync(target, join(root, link))
    }
    project(['bak-1/program', 'old'], ['live/program', 'old'])
    chmodSync(join(root, 'live/program'), 0o755)
    const { commands, restore } = keepReplaced(`cd '${root}' && cp -af bak-1/. live/`, '2')!
    const [program = '', ...args] = shell.split(' ')
    const run = (line: string) => execFileSync(program, [...args, '-c', `${line} 2>&1`], { encoding: 'utf8' })
    expect(commands.map((line) => run(`{ ${line}; }`)).join('')).toBe('kept\n')
    const kept = Object.entries(filesIn('bak-1-2'))
    expect(kept.toSorted()).toEqual(
      names
        .map((name) => [name, name === 'same' ? 'old' : 'new'])
        .concat([['program', 'old']])
        .toSorted(),
    )
    expect(readlinkSync(join(root, 'bak-1-2/link'))).toBe('same')
    expect(restore).toBe(`cd '${root}' && cp -af bak-1-2/. live/`)
  })

  test.each([
    ['a moved site', 'mkdir -p bak/v1', 'mv live/* bak/v1/'],
    ['a copied site', 'mkdir -p bak/v1', 'cp -af live/. bak/v1/'],
    ['a folder under a new name', 'mkdir bak', 'cp -r live bak/live-v1'],
    ['a folder inside another', 'mkdir bak', 'cp -r live bak/'],
    ['a folder that moves away', 'mkdir bak', 'mv live bak/'],
    ['files by a pattern', 'mkdir bak', 'cp live/*.txt bak/'],
    ['one file', 'mkdir bak', 'cp live/a.txt bak/'],
  ])('brings back %s over the new version, twice', (what, prepare, backup) => {
    const old = { 'a.txt': 'old a', ...(/file/.test(what) ? {} : { 'css/deep/b.css': 'old b' }) }
    project(...Object.entries(old).map(([name, text]) => [`live/${name}`, text] as const))
    const run = (command: string) => execFileSync('bash', ['-c', `${command} 2>&1`], { cwd: root, encoding: 'utf8' })
    run(`${prepare} && ${backup}`)
    const restore = `cd '${root}' && ${backupRestoreOf(backup)}`
    for (const round of [1, 2]) {
      project(['live/a.txt', `new ${round}`], ['live/css/deep/b.css', 'new'], ['live/css/new.css', 'only here'])
      expect(run(safeRestore(restore))).not.toMatch(COPY_ERROR_RE)
      expect(filesIn('live')).toMatchObject({ ...old, 'css/new.css': 'only here' })
      expect(Object.keys(filesIn('live'))).toHaveLength(3)
    }
  })
})
