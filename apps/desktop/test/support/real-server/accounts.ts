import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** `nvm` as a function, as the real one is: a new login has what it has set only if somebody brings that along. */
const NVM = `nvm() { [ "$1" = use ] && export NVM_BIN="$HOME/.nvm/v$2/bin" PATH="$HOME/.nvm/v$2/bin:$PATH" && echo "Now using node v$2"; }`

const BASH = `
case $- in *i*) ;; *) return;; esac
${NVM}
branch() { sed -n 's|ref: refs/heads/| (|p' .git/HEAD 2>/dev/null | sed 's/$/)/'; }
trap '__last=$BASH_COMMAND' DEBUG
PS1='\\n\\[\\e[1;32m\\]\\u@\\h \\[\\e[34m\\]\\w\\[\\e[33m\\]$(branch)\\[\\e[0m\\]\\n❯ '
`
/** What Red Hat, CentOS and their kin give to root. */
const RHEL = `
alias rm='rm -i'
alias cp='cp -i'
alias mv='mv -i'
alias ll='ls -l --color=auto'
PROMPT_COMMAND='printf "\\033]0;%s@%s:%s\\007" "\${USER}" "\${HOSTNAME%%.*}" "\${PWD/#$HOME/\\~}"'
PS1='[root@\\h \\W]# '
${NVM}
`
const ZSH = `
setopt prompt_subst
PROMPT='%F{green}%n@%m%f %1~ %# '
RPROMPT='%F{blue}%*%f'
${NVM}
`
const MOTD = `
Welcome to Debian GNU/Linux 12 (bookworm)

 * 3 updates can be applied immediately.
   Disk usage: 45% of 40GB      # see /etc/motd
*** System restart required ***
`

/** Accounts as people have them: which shell, and what that reads at its start. */
export const ACCOUNTS = {
  bash: { shell: 'bash', files: { '.bash_profile': 'cat ~/.motd\n. ~/.bashrc\n', '.bashrc': BASH, '.motd': MOTD } },
  rhel: { shell: 'bash', files: { '.bash_profile': '. ~/.bashrc\n', '.bashrc': RHEL } },
  /** Its locale knows no Chinese. */
  latin: { shell: 'bash', files: { '.bash_profile': '. ~/.bashrc\n', '.bashrc': "PS1='\\u@\\h:\\w\\$ '\n" } },
  /** For `su - <user>`, which asks for the password and forgets what the server has set. */
  service: { shell: 'bash', files: { '.bash_profile': 'export TMPDIR=$HOME/../../tmp\n' } },
  zsh: { shell: 'zsh', files: { '.zshrc': ZSH } },
  dash: {
    shell: 'dash',
    files: { '.profile': 'readonly TMOUT=900\nexport TMOUT ENV="$HOME/.shrc"\n', '.shrc': `${NVM}\n` },
  },
  ash: {
    shell: 'ash',
    files: { '.profile': 'readonly TMOUT=900\nexport TMOUT ENV="$HOME/.shrc"\n', '.shrc': `PS1='\\w \\$ '\n${NVM}\n` },
  },
  fish: { shell: 'fish', files: {} },
} satisfies Record<string, { readonly shell: string; readonly files: Readonly<Record<string, string>> }>

export type AccountKind = keyof typeof ACCOUNTS

/** It tells who has started it, with which settings and whose programs. */
const START = `#!/bin/sh
cd "$(dirname "$0")" && echo "$(id -un) $MODE $(worker)" > started
`
/** Like Python's: what it sets belongs to the shell that has read it. */
const ACTIVATE = `VIRTUAL_ENV="$HOME/service/venv"
export VIRTUAL_ENV
PATH="$VIRTUAL_ENV/bin:$PATH"
export PATH
PS1="(venv) \${PS1-}"
export PS1
`
const FILES: Readonly<Record<string, string>> = {
  'site/index.html': 'site, live\n',
  'site/über uns.html': 'site, live too\n',
  'site/uploads/customer.jpg': 'a photo that exists only here\n',
  'service/start.sh': START,
  'service/venv/bin/activate': ACTIVATE,
  'service/venv/bin/worker': '#!/bin/sh\necho worker of the environment\n',
  'releases/20260101-0900/index.html': 'release 1\n',
  'releases/20260102-0900/index.html': 'release 2\n',
  'shop/index.html': 'shop, live\n',
  'blog/index.html': 'blog, live\n',
  'backups/shop-20260101-0900/index.html': 'shop, the only backup\n',
  'backups/blog-20260101-0900/index.html': 'blog, the only backup\n',
  'backups/mysql.dump': 'CREATE TABLE customers;\n',
}

export function furnishHome(home: string, kind: AccountKind): void {
  for (const [name, text] of Object.entries({ ...ACCOUNTS[kind].files, ...FILES })) {
    mkdirSync(join(home, dirname(name)), { recursive: true })
    writeFileSync(join(home, name), text)
    if (text.startsWith('#!')) chmodSync(join(home, name), 0o755)
  }
  symlinkSync('releases/20260102-0900', join(home, 'current'))
}
