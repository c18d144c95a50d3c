/** What each coding agent draws today, as plain lines. */

const BRAILLE = '⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏'
const STARS = '✻✽✶✢*'
const rule = (cols, char = '─') => char.repeat(cols)
const entries = (menu, cursor, other) =>
  menu.entries.map((entry, i) => `${i === menu.cursor ? cursor : other}${menu.plain ? '' : `${i + 1}. `}${entry.label}`)

const yes = (label, more) => ({ label, does: 'run', ...more })
const no = (label) => ({ label, does: 'refuse' })

/** Permission menus with two, three and four entries; without a number the one that the agent shows today. */
const CLAUDE_ENTRIES = {
  2: [yes('Yes'), no('No')],
  3: [yes('Yes'), yes('Yes, and switch to accept edits for this session (shift+tab)', { always: true }), no('No')],
  4: [
    yes('Yes'),
    yes('Yes, and always allow access to this project from this project', { always: true }),
    yes('Yes, and switch to auto mode · auto mode handles these prompts for you', { always: true, auto: true }),
    no('No'),
  ],
}

export const LOOKS = {
  claude: {
    fullScreen: true,
    app: 'claude-code',
    header: (cwd) => [
      ' ▐▛███▛█   Claude Code v2.1.358',
      '▝▜██████▀  Opus 5.6 · API Usage Billing',
      ` ▝▝   ▝▝   ${cwd}`,
      '',
    ],
    said: (text) => ['', ...text.split('\n').map((line, i) => (i ? `  ${line}` : `❯ ${line}`)), ''],
    answer: (line, first) => `${first ? '● ' : '  '}${line}`,
    ended: (seconds) => ['', `✻ Crunched for ${seconds}s · done 6:42 AM`],
    collapsed: (text, n) => `[Pasted text #${n} +${text.split('\n').length - 1} lines]`,
    collapses: (text) => text.length > 800 || text.split('\n').length > 3,
    box: (cols, text, busy) => [
      ...(busy ? [`${STARS[busy.frame % 5]} Misting… (${busy.seconds}s · ↓ ${busy.frame} tokens)`] : []),
      rule(cols),
      ...`❯\u00a0${text}`.split('\n'),
      rule(cols),
      `  ⏵⏵ auto mode on (shift+tab to cycle)${busy ? ' · esc to interrupt' : text ? '' : ' · ← for agents'}`,
    ],
    permission: (what, count = what.file ? 3 : 4) => ({
      above: [what.file ? ' Create file' : ' Bash command', ` ${what.file ?? what.command}`, ''],
      question: what.file ? `Do you want to create ${what.file}?` : 'Do you want to proceed?',
      entries: CLAUDE_ENTRIES[count],
      footer: count === 2 ? ' Esc to cancel · Tab to amend' : ' tab to amend · esc to cancel',
    }),
    trust: (cwd) => ({
      above: [' Trust this folder?', ` ${cwd}`, '', ' Files here can run code without asking.', ''],
      question: '',
      plain: true,
      entries: [{ label: 'No, exit', does: 'exit' }, yes('Yes, I trust this folder')],
      footer: ' enter to confirm · esc to cancel',
    }),
    menu: (cols, menu) => [
      rule(cols),
      ...menu.above,
      ...(menu.question ? [` ${menu.question}`] : []),
      ...entries(menu, ' ❯ ', '   '),
      '',
      menu.footer,
    ],
  },

  codex: {
    fullScreen: true,
    app: 'codex',
    header: (cwd) => ['', '  >_ OpenAI Codex (v0.177.4)', `     ${cwd}`, ''],
    said: (text) => ['', ...text.split('\n').map((line, i) => (i ? `  ${line}` : `› ${line}`)), ''],
    answer: (line, first) => `${first ? '• ' : '  '}${line}`,
    ended: (seconds) => ['', `  Worked for ${seconds}s • 06:42`],
    collapsed: (text) => `[Pasted Content ${text.length} chars]`,
    collapses: (text) => text.length > 1000,
    box: (cols, text, busy) => [
      '',
      rule(cols),
      ...`› ${text || 'Ask Codex to do anything'}`.split('\n'),
      rule(cols),
      '  gpt-5 default',
      busy ? '  ← for agents · esc to interrupt' : text ? ' ' : '  ← for agents · ? for shortcuts',
    ],
    permission: (what, count = 3) => ({
      above: what.file
        ? ['  Would you like to make the following edits?', '', `  Destination: ${what.file}`, '']
        : ['  Would you like to run the following command?', '', `  $ ${what.command}`, ''],
      question: '',
      letters: true,
      entries: [
        yes('Yes, proceed (y)'),
        ...(count > 2 ? [yes("Yes, and don't ask again (p)", { always: true })] : []),
        ...(count > 3 ? [yes('Yes, and allow this host for this conversation (a)', { always: true })] : []),
        no('No, and tell Codex what to do differently (esc)'),
      ],
      footer: '  Press enter to confirm or esc to cancel',
    }),
    trust: (cwd) => ({
      above: ['  Folder access', `  ${cwd}`, '', '  Trust this folder? Codex can read, edit, and run files here.', ''],
      question: '',
      entries: [yes('Trust and continue'), { label: 'Back to Agent Command Center', does: 'exit' }],
      footer: '  enter continue · esc back · ^c quit',
    }),
    menu: (_cols, menu) => ['', ...menu.above, ...entries(menu, '› ', '  '), '', menu.footer],
  },

  gemini: {
    fullScreen: false,
    header: () => [
      '',
      ' ▝▜▄     Gemini CLI v0.72.0',
      '   ▝▜▄',
      '  ▗▟▀    Authenticated with gemini-api-key /auth',
      ' ▝▀',
      '',
    ],
    said: (text, cols) => [
      rule(cols - 1, '▄'),
      ...text.split('\n').map((line, i) => (i ? `   ${line}` : ` > ${line}`)),
      rule(cols - 1, '▀'),
    ],
    answer: (line, first) => `${first ? '✦ ' : '  '}${line}`,
    ended: () => [],
    collapsed: (text) => `[Pasted Text: ${text.split('\n').length} lines]`,
    collapses: (text) => text.length > 500 || text.split('\n').length > 5,
    box: (cols, text, busy) => [
      '',
      busy
        ? ` ${BRAILLE[busy.frame % 10]} Thinking... (esc to cancel, ${busy.seconds}s)`
        : `${' '.repeat(Math.max(0, cols - 16))}? for shortcuts`,
      rule(cols - 1),
      ' Shift+Tab to accept edits',
      rule(cols - 1, '▄'),
      ...` > ${text || '  Type your message or @path/to/file'}`.split('\n'),
      rule(cols - 1, '▀'),
      ' workspace (/directory)          sandbox           /model',
      ' ~/project                       no sandbox         Auto',
    ],
    permission: (what, count = what.file ? 4 : 3) => ({
      above: [what.file ? `? WriteFile  Writing to ${what.file}` : `? Shell  ${what.command}`],
      question: what.file ? 'Apply this change?' : 'Allow execution of [Shell]?',
      spaceAccepts: true,
      entries: [
        yes('Allow once'),
        ...(count > 2 ? [yes('Allow for this session', { always: true })] : []),
        ...(count > 3 ? [yes('Modify with external editor')] : []),
        no('No, suggest changes (esc)'),
      ],
    }),
    trust: () => ({
      above: [],
      question: 'Do you trust the files in this folder?',
      entries: [yes('Trust folder (project)'), yes('Trust parent folder'), no("Don't trust")],
    }),
    menu: (cols, menu) => {
      const inside = [...menu.above, menu.question, '', ...entries(menu, '● ', '  ')]
      const room = cols - 5
      return [
        `╭${rule(room + 2)}╮`,
        ...inside.map((line) => `│ ${line.slice(0, room).padEnd(room)} │`),
        `╰${rule(room + 2)}╯`,
      ]
    },
  },

  kimi: {
    fullScreen: false,
    header: (cwd) => ['', '  Welcome to Kimi Code!', `  Directory: ${cwd}`, ''],
    said: (text) => ['', ...text.split('\n').map((line, i) => (i ? `    ${line}` : ` ✨ ${line}`))],
    answer: (line, first) => `${first ? ' ● ' : '   '}${line}`,
    ended: () => [],
    collapsed: (text, n) => `[paste #${n} +${text.split('\n').length} lines]`,
    collapses: (text) => text.split('\n').length > 15,
    box: (cols, text, busy) => [
      busy ? `  ${BRAILLE[busy.frame % 10]} Working…` : '',
      ` ╭${rule(cols - 4)}╮`,
      ...text.split('\n').map((line, i) => ` │ ${i ? ' ' : '>'} ${line.padEnd(cols - 8)} │`),
      ` ╰${rule(cols - 4)}╯`,
      ' k3  ~/project',
      '   context: 1% (13/128k)',
    ],
    permission: (what) => ({
      above: [
        what.file ? '   ▶ Write this file?' : '   ▶ Run this command?',
        '',
        `   $ ${what.command ?? what.file}`,
        '',
      ],
      question: '',
      entries: [
        yes('Approve once'),
        yes('Approve for this session', { always: true }),
        no('Reject'),
        no('Reject with feedback'),
      ],
      footer: '   ↑/↓ select · 1/2/3/4 choose · ↵ confirm',
    }),
    menu: (cols, menu) => [
      ` ${rule(cols - 2)}`,
      ...menu.above,
      ...entries(menu, '   ▶ ', '     '),
      '',
      menu.footer,
      ` ${rule(cols - 2)}`,
    ],
  },
}
