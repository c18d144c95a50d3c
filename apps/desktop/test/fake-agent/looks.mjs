/**
 * What each coding agent draws, as plain lines. All of it stands in the recordings, `../fixtures/agents`: a test looks.
 * A dialog has its entries, and draws them with the cursor at one of them.
 */

import { fill, wrap } from './painter.mjs'

const BRAILLE = '⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏'
const STARS = '✻✽✶✢*'
const COLOUR = 'Which colour do you want?'
const rule = (cols, char = '─') => char.repeat(cols)

const yes = (label, more) => ({ label, does: 'run', ...more })
const no = (label) => ({ label, does: 'refuse' })
const colours = (...labels) => labels.map((label) => yes(label))

/** Each entry after the cursor or blanks, with its number as the agent writes it; `more` are lines below it. */
const list = (entries, at, cursor, number = (n) => `${n}. `) =>
  entries.flatMap(({ label, more = [] }, i) => [
    `${i === at ? cursor : ' '.repeat(cursor.length)}${number(i + 1)}${label}`,
    ...more,
  ])
const unnumbered = () => ''

/** Broken between words, as agents do with what they explain. */
function fold(text, cols, indent) {
  const lines = []
  for (const word of text.split(' ')) {
    const last = lines.at(-1)
    if (last !== undefined && last.length + 1 + word.length <= cols) lines[lines.length - 1] = `${last} ${word}`
    else lines.push(indent + word)
  }
  return lines
}

function frame(lines, cols, indent = '') {
  const room = cols - indent.length - 4
  return [
    `${indent}╭${rule(room + 2)}╮`,
    ...lines.map((line) => `${indent}│ ${fill(wrap(line, room)[0], room)} │`),
    `${indent}╰${rule(room + 2)}╯`,
  ]
}

const nameOf = (file) => file.slice(file.lastIndexOf('/') + 1)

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
    ended: (seconds) => ['', `✻ Crunched for ${seconds}s · done 6:42 PM`],
    collapsed: (text, n) => `[Pasted text #${n} +${text.split('\n').length - 1} lines]`,
    collapses: (text) => text.length > 800 || text.split('\n').length > 3,
    box: (cols, text, busy) => [
      ...(busy ? [`${STARS[busy.frame % 5]} Vibing… (${busy.seconds}s · ↓ ${busy.frame} tokens)`] : []),
      rule(cols),
      ...`❯\u00a0${text}`.split('\n'),
      rule(cols),
      `  ⏵⏵ auto mode on (shift+tab to cycle)${busy ? ' · esc to interrupt' : ''}${text ? '' : ' · ← for agents'}`,
    ],
    permission: ({ file, command }, cwd) => ({
      entries: file
        ? [yes('Yes'), yes('Yes, and switch to accept edits'), no('No')]
        : [
            yes('Yes'),
            yes(`Yes, and always allow access to ${cwd} from this project`),
            yes('Yes, and switch to auto mode · auto mode handles these prompts for you'),
            no('No'),
          ],
      draw: (cols, entries, at) => [
        rule(cols),
        ...(file ? [' Create file', ` ../${nameOf(file)}`] : [' Bash command', ' Run the requested command']),
        '',
        rule(cols, '╌'),
        ...(file ? ['  1 hello', '  2 world'] : [` ${command}`]),
        rule(cols, '╌'),
        '',
        file ? ` Do you want to create ${nameOf(file)}?` : ' Do you want to proceed?',
        ...list(entries, at, ' ❯ '),
        '',
        ' tab to amend · esc to cancel',
      ],
    }),
    ran: ({ file }) => [file ? `● Write(${file})` : '  Ran 1 shell command', ''],
    refused: () => ['  Did not run 1 call', '  ⎿ \u00a0Interrupted · What should Claude do instead?'],
    interrupted: ['', '∷ Interrupted · What should Claude do instead?'],
    failed: (reason) => [`∷ API Error: 400 ${reason}`],
    questions: [
      {
        entries: colours('Red', 'Blue', 'Type something else'),
        draw: (cols, entries, at) => [
          rule(cols),
          '  Ask · Colour',
          '',
          `  ${COLOUR}`,
          ...list(entries, at, '  ❯ '),
          '',
          '  ↑/↓ to navigate · enter to select · esc to cancel',
        ],
      },
    ],
    trust: (cwd) => ({
      isUnnumbered: true,
      entries: [{ label: 'No, exit', does: 'exit' }, yes('Yes, I trust this folder')],
      draw: (cols, entries, at) => [
        rule(cols),
        ' Trust this folder?',
        '',
        ` ${cwd}`,
        '',
        ' Files here can run code without asking. Learn more: https://code.claude.com/docs/en/permissions',
        '',
        ...list(entries, at, ' ❯ ', unnumbered),
        '',
        ' enter to confirm · esc to cancel',
      ],
    }),
    rewind: {
      isUnnumbered: true,
      entries: [{ label: '(current)' }],
      draw: (cols, entries, at) => [
        rule(cols, '▔'),
        '  Rewind',
        '',
        '  Restore the code and/or conversation to the point before…',
        '',
        ...list(entries, at, '  ❯ ', unnumbered),
        '',
        '  ↑/↓ to navigate · enter to continue · esc to cancel',
      ],
    },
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
    box: (cols, text, busy, cwd, isLoading) => [
      '',
      rule(cols),
      ...`› ${text || 'Ask Codex to do anything'}`.split('\n'),
      rule(cols),
      ...(isLoading ? [] : [`  gpt-5 default · ${cwd}`]),
      busy
        ? '  ← for agents · esc to interrupt'
        : text
          ? ' '
          : `  ${isLoading ? '' : '← for agents · '}? for shortcuts`,
    ],
    permission: ({ file, command }) => ({
      hasLetters: true,
      entries: [
        yes('Yes, proceed (y)'),
        yes(`Yes, and don't ask again for ${file ? 'these files (a)' : `commands that start with \`${command}\` (p)`}`),
        no('No, and tell Codex what to do differently (esc)'),
      ],
      draw: (_, entries, at) => [
        '',
        ...(file
          ? [
              '  Would you like to make the following edits?',
              '',
              '  Description: Apply proposed file edits',
              `  Destination: ${file}`,
            ]
          : [
              '  Would you like to run the following command?',
              '',
              '  Environment: local',
              '  Reason: May I run this outside the sandbox?',
              '',
              `  $ ${command}`,
            ]),
        '',
        ...list(entries, at, '› '),
        '',
        '  Press enter to confirm or esc to cancel',
      ],
    }),
    ran: ({ command }) => (command ? [`✔ You approved codex to run ${command} this time`, ''] : []),
    refused: ({ command }) => [
      ...(command ? [`✗ You canceled the request to run ${command}`, ''] : []),
      '■ Conversation interrupted - use /feedback if something went wrong',
    ],
    interrupted: ['', '■ Conversation interrupted - use /feedback if something went wrong'],
    failed: (reason) => [`■ {"error":{"type":"api_error","message":"${reason}"}}`],
    questions: [
      {
        entries: colours('Red                a warm colour', 'Blue               a cold colour', 'None of the above'),
        draw: (_, entries, at) => [
          '',
          '  Question 1/1 (1 unanswered)',
          `  ${COLOUR}`,
          '',
          ...list(entries, at, '  › '),
          '',
          '  tab to add notes | enter to submit answer | esc to interrupt',
        ],
      },
    ],
    trust: (cwd) => ({
      entries: [yes('Trust and continue'), { label: 'Back to Agent Command Center', does: 'exit' }],
      draw: (cols, entries, at) => [
        '',
        '  Folder access',
        `  ${cwd}`,
        '',
        ...fold(
          'Trust this folder? Codex can read, edit, and run files here, subject to your permission settings. Folder ' +
            'settings can run code automatically, even without a model request. Continue only if you trust these files. ' +
            'Your trust decision will be saved.',
          cols - 2,
          '  ',
        ),
        '',
        ...list(entries, at, '› '),
        '',
        '  enter continue · esc back · ^c quit',
      ],
    }),
    /** What Ctrl+C asks while it works. */
    leave: {
      entries: [
        { label: 'Cancel task        Stop the current task and stay in Codex', does: 'cancel' },
        { label: 'Run in background  Exit Codex and leave the task running' },
        { label: 'Exit               Stop the current task and exit Codex', does: 'exit' },
      ],
      draw: (_, entries, at) => [
        '  Task is still running',
        '  Choose what happens to the current task.',
        '',
        ...list(entries, at, '› '),
        '',
        '  enter select · esc back',
      ],
    },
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
      rule(cols, '▄'),
      ...text.split('\n').map((line, i) => (i ? `   ${line}` : ` > ${line}`)),
      rule(cols, '▀'),
    ],
    answer: (line, first) => `${first ? '✦ ' : '  '}${/^\d/.test(line) ? ' ' : ''}${line}`,
    ended: () => [],
    collapsed: (text) => `[Pasted Text: ${text.split('\n').length} lines]`,
    collapses: (text) => text.length > 500 || text.split('\n').length > 5,
    box: (cols, text, busy, cwd) => [
      '',
      busy
        ? ` ${BRAILLE[busy.frame % 10]} Thinking... (esc to cancel, ${busy.seconds}s)`
        : text
          ? ''
          : `${' '.repeat(Math.max(0, cols - 16))}? for shortcuts`,
      rule(cols),
      ' Shift+Tab to accept edits',
      rule(cols, '▄'),
      ...` > ${text || '  Type your message or @path/to/file'}`.split('\n'),
      rule(cols, '▀'),
      ' workspace (/directory)',
      ` ${cwd}`,
    ],
    permission: ({ file, command }) => ({
      spaceAccepts: true,
      entries: [
        yes('Allow once'),
        yes('Allow for this session'),
        ...(file ? [yes('Modify with external editor')] : []),
        no('No, suggest changes (esc)'),
      ],
      draw: (cols, entries, at) =>
        frame(
          [
            file ? `? WriteFile  Writing to ${nameOf(file)}` : `? Shell  ${command}`,
            ...frame(file ? ['1 hello', '2 world'] : [command], cols - 4),
            file ? 'Apply this change?' : 'Allow execution of [Shell]?',
            '',
            ...list(entries, at, '● '),
          ],
          cols,
        ),
    }),
    ran: ({ file, command }, cols) =>
      file ? [`  ✓  WriteFile  ${nameOf(file)} → Accepted (+2, -0)`, ''] : frame([`✓  Shell ${command}`, ''], cols - 4),
    refused: ({ command }, cols) => [
      ...(command ? frame([`-  Shell ${command}`, ''], cols - 4) : []),
      '',
      'ℹ Request cancelled.',
    ],
    interrupted: ['', 'ℹ Request cancelled.'],
    failed: (reason, cols) => [
      `✕ [API Error: {"error":{"type":"api_error","message":"${reason}","status":"INTERNAL"}}]`,
      '',
      ...fold(
        'ℹ This request failed. Press F12 for diagnostics, or run /settings and change "Error Verbosity" to full for full',
        cols,
        '',
      ),
      '  details.',
    ],
    questions: [
      {
        entries: colours(' Red', ' Blue', ' Enter a custom value'),
        draw: (cols, entries, at) =>
          frame(
            [
              'Answer Questions',
              '',
              COLOUR,
              '',
              ...list(entries, at, '● '),
              '',
              'Enter to select · ↑/↓ to navigate · Esc to cancel',
            ],
            cols,
          ),
      },
    ],
    trust: (cwd) => ({
      entries: [
        yes(`Trust folder (${nameOf(cwd)})`),
        yes(`Trust parent folder (${nameOf(cwd.slice(0, cwd.lastIndexOf('/')))})`),
        no("Don't trust"),
      ],
      draw: (cols, entries, at) =>
        frame(['', 'Do you trust the files in this folder?', '', ...list(entries, at, '● '), ''], cols - 1, ' '),
    }),
    rewind: {
      isUnnumbered: true,
      entries: [{ label: 'Stay at current position' }],
      draw: (cols, entries, at) =>
        frame(
          [
            '',
            '> Rewind',
            '',
            ...list(entries, at, '● ', unnumbered),
            '  Cancel rewind and stay here',
            '',
            '(Use Enter to select a message, Esc to close, Right/Left to expand/collapse)',
            '',
          ],
          cols,
        ),
    },
  },

  kimi: {
    fullScreen: false,
    header: () => ['   No session yet — one will be created on your first message.', ''],
    said: (text) => ['', ...text.split('\n').map((line, i) => (i ? `    ${line}` : ` ❯ ${line}`)), ''],
    answer: (line, first) => `${first ? ' ● ' : '   '}${line}`,
    ended: () => [],
    collapsed: (text, n) => `[paste #${n} +${text.split('\n').length} lines]`,
    collapses: (text) => text.split('\n').length > 15,
    box: (cols, text, busy, cwd) => [
      busy ? `  ${BRAILLE[busy.frame % 10]} Working…` : '',
      ...frame(
        text
          .split('\n')
          .flatMap((line) => wrap(line, cols - 8))
          .map((line, i) => `${i ? ' ' : '>'} ${line}`),
        cols - 1,
        ' ',
      ),
      ` k3  ${cwd}  master [±]`,
      'context: 1% (30/128k)'.padStart(cols - 1),
    ],
    permission: ({ file, command }, cwd) => ({
      entries: [yes('Approve once'), yes('Approve for this session'), no('Reject'), no('Reject with feedback')],
      draw: (cols, entries, at) => [
        ` ${rule(cols - 2)}`,
        file ? '   ▶ Write this file?' : '   ▶ Run this command?',
        '',
        ...(file
          ? [`   ${file}`, '      1  hello', '      2  world']
          : [`   cwd: ${cwd}`, `   $ ${command}`, '     Run the requested command']),
        '',
        ...list(entries, at, '   ▶ '),
        '',
        '   ↑/↓ select · 1/2/3/4 choose · ↵ confirm',
        ` ${rule(cols - 2)}`,
        ` k3  ${cwd}  master [±]`,
        'context: 1% (30/128k)'.padStart(cols - 1),
      ],
    }),
    ran: ({ file, command }) => [
      ...(file ? [` ● Used Write (${file}) · 2 lines`] : [` ● Ran a command · $ ${command}`]),
      file ? `   Approved: Writing ${file}` : `   Approved: Running: ${command}`,
      '',
    ],
    refused: ({ file, command }) => [
      ...(file ? [] : [` ✗ Ran a command · $ ${command}`]),
      file ? `   Rejected: Writing ${file}` : `   Rejected: Running: ${command}`,
      '',
    ],
    /** The model hears of it and answers. */
    goesOnWhenRefused: true,
    interrupted: ['   Interrupted by user'],
    failed: (reason) => [`   Error: [provider.api_error] ${reason}`],
    questions: [
      {
        entries: colours('Red', 'Blue', 'Other'),
        draw: (cols, entries, at) => [
          ` ${rule(cols - 2)}`,
          '  question',
          '',
          '   Choice    Submit',
          '',
          `  ? ${COLOUR}`,
          '',
          ...list(entries, at, '   → ', (n) => `[${n}] `),
          '',
          '   ↑↓ select  1-3 / ↵ choose  ←/→/tab switch  esc cancel',
          ` ${rule(cols - 2)}`,
        ],
      },
      {
        entries: colours('Submit', 'Cancel'),
        draw: (cols, entries, at) => [
          ` ${rule(cols - 2)}`,
          '  Review your answer before submit',
          '',
          '  Ready to submit your answers?',
          '',
          ...list(entries, at, '   → ', (n) => `[${n}] `),
          '',
          '   ↑↓ select  1/2 choose  ↵ confirm  ←/→/tab switch  esc cancel',
          ` ${rule(cols - 2)}`,
        ],
      },
    ],
    trust: (cwd) => ({
      isUnnumbered: true,
      entries: [yes('Trust and continue'), { label: 'Exit', does: 'exit' }],
      draw: (cols, entries, at) => [
        ` ${rule(cols - 2)}`,
        '  Trust this project?',
        '  ↑↓ navigate · Enter select · Esc exit',
        '',
        `  ${cwd}`,
        '',
        '  No project integrations or instructions to activate.',
        '  Trust is remembered for this project, including future project config changes.',
        '  Tool approvals follow your permission settings.',
        '',
        ...list(entries, at, '   ❯ ', unnumbered),
        '',
        ` ${rule(cols - 2)}`,
      ],
    }),
    rewind: {
      isUnnumbered: true,
      entries: [{ label: 'second' }],
      draw: (cols, entries, at) => [
        ` ${rule(cols - 2)}`,
        '  Select messages to undo',
        '  ↑↓ navigate · Enter select · Esc cancel',
        '',
        ...list(entries, at, '   ❯ ', unnumbered),
        '',
        ` ${rule(cols - 2)}`,
      ],
    },
  },
}
