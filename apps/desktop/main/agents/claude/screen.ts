import { DOWN_AND_ENTER, ENTER_OR_ESCAPE, question, type ScreenRules, words } from '../screen.ts'

/** In a small pane the line that says when it goes on is broken, or has no room. */
const AWAITS_LIMIT = /^ {2}⚠ Usage limit(?: reached\b| *$)/

export const screen: ScreenRules = {
  boxes: [
    // while the user leafs through old messages, the edges count them; lines in his own status are indented
    {
      upper: /^─{10,}|^─+ History \d+\/\d+ ─/,
      prompt: /^(❯\s?|(?=!))(.*?)\s*$/,
      lower: /^─{10,}|^─+ ↓ \d+ more ─/,
      scrolled: /^─+ (?:History \d+\/\d+ · )?↑ \d+ more (?:lines )?─/,
    },
  ],
  placeholders: ['❯ Once fixed, send a message', '❯ Send a message to try again'],
  work: [
    /^\s*[*·✻✶✢✽✳] [A-Z][\w'-]*…/,
    /\besc to inter/,
    /[↑↓] [\d.]+[kM]? tokens?\b/,
    /· \d+ shells?\b/,
    AWAITS_LIMIT,
  ],
  // all of them, where its reports count only those of the last turn
  leftRunning: /· \d+ (?:shell|monitor|background task)s?\b(?:, \d+ monitors?\b)?/,
  awaitsLimit: AWAITS_LIMIT,
  cursor: '❯',
  questions: [
    /^\s*❯\s*\d\.[\s\S]*\benter to select · esc to cancel/m,
    /^\s*❯\s*\d\. Yes/m,
    /^\s*(?:enter to confirm|space to select) · esc to (?:cancel|disable|reject)/m,
  ],
  choice: /[Ee]ntertoselect/,
  panels: [/\besc to (?:cancel|close|exit|go back)\s*$/m],
  prompts: [
    {
      cli: 'claude',
      pattern: words(
        '(?:auto mode to no longer charge for classifier requests',
        "|isn['’]t eligible because your requests go through",
        '|auto-mode-classifier-billing)',
        '[^]{0,1000}?Enter to continue',
      ),
      options: [{ label: '继续', key: '\r' }],
      isNotice: true,
      place: 'end',
    },
    {
      // Enter changes nothing: it then asks about each command; a low pane shows only the beginning
      cli: 'claude',
      pattern: words(
        "auto mode can['’]t check actions in this session auto mode['’]s safety check runs",
        '(?:[^]{0,1500}?enter to stay in auto mode)?',
      ),
      options: [{ label: '继续', key: '\r' }],
      isNotice: true,
      place: 'anywhere',
    },
    {
      // what its own safety check would have decided, which other providers don't offer
      cli: 'claude',
      pattern: words(
        '(?:do you want to [^?]{3,160}\\?)?',
        '❯?no❯?yes(?:↑\\d+more l(?:ines?|…))?',
        '(?:tab to amend · )?esc to cancel',
      ),
      options: [
        { label: '允许', key: DOWN_AND_ENTER },
        { label: '拒绝', key: '\x1b' },
      ],
      menu: /^\s*(?:❯ )?No$/,
      allows: /^\s*❯ Yes$/,
    },
    {
      cli: 'claude',
      pattern: question('do you want to [^?]{3,160}\\?', 220, '\\d[.)] yes'),
      options: ENTER_OR_ESCAPE,
    },
    {
      cli: 'claude',
      pattern: words(
        // in a low pane the first answers have left the screen; those without numbers are answered otherwise
        '(?:\\d[.)] yes[^]{0,900}?|(?<!❯(?:no|yes)+↑\\d*)\\d more l(?:ines|…))',
        '(?:esc to cancel · (?:tab to amend|ctrl\\+e to explain)|tab to amend · esc to cancel)',
      ),
      options: ENTER_OR_ESCAPE,
      place: 'anywhere',
    },
  ],
  sent: /^❯ \S/,
  message: /^[●∷] /,
  afterMessage: /^✻ \S+ for |^ {20,}\S/,
  stopped: /(?:^∷|\n\s+⎿)\s+Interrupted · /,
  failed:
    /(?:^∷ (?=(?:.* · )?API Error: |Automatic continue cancelled)|(?:^|\n) {2}⎿ {2}(?=You['’]ve hit your ))(?<reason>[\s\S]+)/,
}
