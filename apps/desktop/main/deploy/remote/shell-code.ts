import { shellPath } from '@kelvaron/shared'
import { inOneLine } from '@kelvaron/shared/command-line'

/**
 * What is typed into a server's shell so that it keeps its state, and so that another login can take that over. Whatever
 * these lines define begins with `pl`. What they leave on the server:
 *
 * - `pl_dir`, a folder that only its user can read: for each shell, by its process id, the state (`ID`), what it was after the
 *   terminal had gone (`ID.late`), and when the shell was started (`ID.start`); and for which run of the machine (`boot`)
 * - beside it, in `pl_tmp`, a mark for the folder that the run works in
 *
 * A state begins with `pl_at`, the number of the last command, and `pl_was`, its exit status.
 */

/** Written in lines, but typed as one: each line that is typed waits for a prompt. The blank keeps it out of the history. */
export const typedAtOnce = (code: string) => ` ${inOneLine(code.trim().split(/\s*\n\s*/))}`

export type Kind = 'bash' | 'zsh' | 'other'

/** A shell whose state the server keeps in the folder `store`. */
export interface Keeper {
  readonly processId: string
  readonly store: string
}

/** Nobody can write there. */
export const NO_STORE = '/proc/none'

/** Variables that belong to one login, or are different each time, as those of many prompts: `__…`. */
const OWN =
  '__*|SSH_*|XDG_SESSION_ID|TTY|PS[0-2]|RPS1|PROMPT|RPROMPT|PROMPT_COMMAND|OLDPWD|_|pl|pl_*|LINENO|RANDOM|SRANDOM|SECONDS|' +
  'EPOCH*|PPID|UID|EUID|BASH|BASHOPTS|BASHPID|BASH_*|SHELLOPTS|FUNCNAME|GROUPS|DIRSTACK|PIPESTATUS|HISTCMD|HISTCONTROL|SHLVL|COLUMNS|LINES'

/** Options that can't be set in a running shell, and one that would write what follows it into the user's history. */
const FIXED = 'errexit|history|interactive|monitor|zle|stdin|restricted|privileged|login|single'
const BASH_OPTIONS =
  'allexport braceexpand emacs errtrace functrace hashall histexpand ignoreeof keyword noclobber noglob notify nounset ' +
  'physical pipefail posix verbose vi xtrace'

/**
 * Print the state as commands. Aliases come behind the functions, or they would change those. Before each prompt every new
 * process counts, on a busy server above all: so they start as few as they can.
 */
const LISTS: Record<Kind, string> = {
  bash: `
    declare -f || return
    compgen -v >|"$pl_dir/$$.names" || return
    while read -r pl_name; do
      case $pl_name in
        ${OWN}) ;;
        *) declare -p "$pl_name" || return;;
      esac
    done <"$pl_dir/$$.names"
    shopt -p
    shopt -po ${BASH_OPTIONS}
    alias -p`,
  zsh: `
    pl_text=$(functions)
    print -r -- "\${pl_text//$'\\n\\t# undefined'}" || return
    for pl_name in \${(ko)parameters}; do
      [[ $pl_name = (${OWN}) || $pl_fixed = *" $pl_name "* || $parameters[$pl_name] = *hideval* ||
        ( $parameters[$pl_name] = *special* && $parameters[$pl_name] != *export* ) ]] || typeset -p $pl_name || return
    done
    alias -L
    for pl_name in \${(ko)options}; do
      [[ $pl_name = *(${FIXED})* ]] || {
        [[ $options[$pl_name] = on ]] && echo "set -o $pl_name" || echo "set +o $pl_name"
      }
    done`,
  other: `
    (unset $(set | sed -nE "s/^($pl_own)=.*/\\1/p") && set && export -p) | sed -E "/^(export )?($pl_fixed-)=/d" || return
    alias | sed 's/^/alias /' || return
    set +o | grep -vE '${FIXED}'`,
}

/** What can't be set again in a login: zsh and the simple shells stop reading there, and `TMOUT` is often such a one. */
const READ_ONLY: Record<Kind, string> = {
  bash: '',
  zsh: `pl_fixed=" \${(j: :)\${(k)parameters[(R)*readonly*]}} "`,
  other: `
    pl_own='${OWN.replaceAll('*', '.*')}'
    pl_fixed=$(readonly -p | sed 's/^readonly //; s/=.*//' | tr '\\n' '|')`,
}

/** Those of runs that nobody could end. */
const CLEAR_OLD = 'find "$pl_tmp" -maxdepth 1 -name "pelora-shell.*" -user "$pl_user" -mtime +0 -exec rm -rf {} +'

/** What was kept on another machine that shares the folder, or before a restart, is nothing to go on with. */
const KEEP_STORE = `
    [ "$(cat "$pl_dir/boot")" = "$pl_boot" ] && [ ! -e "$pl_dir/$$" ] || rm -rf "$pl_dir"
    [ -O "$pl_dir" ] || mkdir -m 700 "$pl_dir" || pl_dir=`

/**
 * Answers which kind of shell it is, where it can keep its state, if possible where the one before it did, and what names this
 * machine until it restarts.
 */
export const openStore = (old: string | undefined, isInner: boolean) =>
  typedAtOnce(`
    pl_tmp=\${TMPDIR:-/tmp}; pl_user=$(id -un); pl_dir=${old ?? ''}
    read -r pl_boot </proc/sys/kernel/random/boot_id
    ${old ? KEEP_STORE : CLEAR_OLD}
    [ "$pl_dir" ] || pl_dir=$(umask 077; mktemp -d "$pl_tmp/pelora-shell.XXXXXX") || pl_dir=${NO_STORE}
    echo "$pl_boot" >|"$pl_dir/boot"
    ${startOf('$$')} >|"$pl_dir/$$.start"
    ${isInner ? FORGET_ON_EXIT : ''}
    echo "\${BASH_VERSION:+bash}\${ZSH_VERSION:+zsh}:$pl_dir:$pl_boot"`)

/** Left for good, and not because the connection is gone: then the next login still needs the state. */
const FORGET_ON_EXIT = `trap '[ -t 0 ] && rm -rf "$pl_dir"' EXIT`

/** In prompts of zsh a `%` has a meaning. */
const FOLDER: Record<Kind, string> = { bash: '$PWD', zsh: `\${PWD//\\%/%%}`, other: '$PWD' }

/**
 * Teaches a shell `pl_save`, which keeps the state in a file before each prompt, and tells where the shell stands. What a full
 * disk has cut off never replaces what is complete.
 */
export const keepState = (kind: Kind): readonly string[] => {
  const list = `
    ${READ_ONLY[kind]}
    pl_list() {
      echo "pl_at=$pl_at pl_was=$pl_was # $pl_user"
      echo 'unalias -a'
      ${LISTS[kind]}
      # \`$( )\` has no \`set -e\` of its own
      case $1 in *e*) echo 'set -e';; esac
      printf 'umask '; umask
      echo 'cd "$PWD" && [ "$(stat -c %i .)" = '"'$(stat -c %i .)' ]"
    }`
  const save = `
    pl_save() {
      pl_was=$?; pl_file=$pl_dir/$$
      ${COUNT[kind]}
      # without its terminal only bash goes on to the end of a line
      [ -t 0 ] || ${kind === 'bash' ? 'pl_file=$pl_file.late' : 'return'}
      pl_list "$1" >|"$pl_file.new" && mv -f "$pl_file.new" "$pl_file" || pl_at=0
      printf ' %s %s %s' "$pl_at" "$$" "${FOLDER[kind]}"
      return $pl_was
    }
    pl_at=0 pl_note=pl_save`
  // busybox takes no longer lines
  return kind === 'other' ? [typedAtOnce(list), typedAtOnce(save)] : [typedAtOnce(list + save)]
}

const NEXT = `read -r pl_at pl_x <"$pl_file"; pl_at=$((\${pl_at#*=}+1))`
/** Zsh may draw a prompt anew though no command has ended, such as one with a clock. */
const COUNT: Record<Kind, string> = { bash: NEXT, zsh: 'pl_at=$pl_turn', other: NEXT }

/**
 * Takes over what a lost shell has kept in the same store. Tells how that went, its number, and what is different all the
 * same: the names only, values may be secret. All in one line, since the user's own prompt may change variables, and with no
 * word of a `cd` that lists the folder as well.
 */
export const takeOver = (processId: string, mayBeLate: boolean) =>
  typedAtOnce(`
    pl_from=$pl_dir/${processId}; pl_end=0
    ${mayBeLate ? '[ -f "$pl_from.late" ] && pl_from=$pl_from.late' : ''}
    . "$pl_from" >/dev/null || pl_end=$?
    echo "$(
      echo "$pl_end $pl_at"
      pl_list $- >|"$pl_dir/new"
      cmp -s "$pl_from" "$pl_dir/new" || {
        diff "$pl_from" "$pl_dir/new" |
          sed -nE 's/^[-+<>] ?((declare|typeset|export|alias) [^=]*)=.*/\\1/p' | sort -u | grep . || echo -
      }
    )"`)

/** Succeeds only on that machine, and until it restarts. */
export const isMachine = (boot: string) => ` [ "$(cat /proc/sys/kernel/random/boot_id)" = ${boot} ]`

/** When a process began. Its number may be another's by now. */
const startOf = (processId: string) => `cut -d ' ' -f 22 /proc/${processId}/stat`

/** In a container, neither the process nor what was kept of it may be there. */
const isStill = ({ processId, store }: Keeper) =>
  `[ "$(${startOf(processId)})" = "$(cat ${store}/${processId}.start || echo -)" ]`

const field = ({ processId }: Keeper, number: number) => `$(cut -d ' ' -f ${number} /proc/${processId}/stat)`

/**
 * A line that is dead here may come back to life there, with all that was typed into it: so it is ended there as well,
 * unless it carries this login too, or is all that a container has. Whatever still runs goes on.
 */
export const endLine = (lost: Keeper) =>
  typedAtOnce(`
    {
      ${isStill(lost)} && pl_line=${field(lost, 4)} && [ "$pl_line" -gt 1 ] && [ "$pl_line" != "$PPID" ] &&
        case $(cat "/proc/$pl_line/comm") in sshd*|dropbear) kill "$pl_line";; esac
    } 2>/dev/null`)

/** Waits until nothing runs in a lost login any more, and prints what its shell has noted last. */
export const awaitEnd = (lost: Keeper) =>
  typedAtOnce(`
    (
      pl_file=${lost.store}/${lost.processId}; pl_time=0
      while ${isStill(lost)} && { [ "${field(lost, 5)}" != "${field(lost, 8)}" ] || [ "$pl_time" -lt 3 ]; }; do
        sleep 1; pl_time=$((pl_time+1))
      done
      head -n 1 "$pl_file.late" || head -n 1 "$pl_file"
    ) 2>/dev/null`)

/** From now on Ctrl-C can end only what runs in front, and nothing follows it. */
export const STANDS_STILL = 'pl_still'

/**
 * Ends what runs in front in the terminal of another login. Its shells stand still meanwhile, the outermost first, or they
 * would go on with the rest of the line. Nobody but root may end what `sudo` has started, except with Ctrl-C from its own
 * terminal: there is time for that at `STANDS_STILL`. Does nothing where a shell is another user's or in a container, and
 * fails where something still runs after some seconds, or nothing did any more: unless `isInterrupted`, and that is why.
 */
export const endForeground = (shells: readonly Keeper[], isInterrupted: boolean) =>
  typedAtOnce(`
    (
      ${shells.map((shell) => `${isStill(shell)} || exit`).join('\n')}
      kill -STOP ${shells.map(({ processId }) => processId).join(' ')} || exit
      pl_group=${field(shells.at(-1)!, 8)}; pl_end=1
      pl_runs() { grep -qsE "\\) [^ZT] [0-9]+ $pl_group " /proc/[0-9]*/stat; }
      # the line has run to its end, or is lost
      pl_runs || { [ "$pl_group" -lt 2 ] || pl_end=${isInterrupted ? 0 : 1}; pl_group=0; }
      # a script would go on behind a program that takes Ctrl-C for itself
      [ "$pl_group" -lt 2 ] || kill -TERM "-$pl_group"
      echo ${STANDS_STILL}
      for pl_time in 1 2 3 4 5 6 7; do
        [ "$pl_group" -gt 1 ] || break
        pl_runs || { pl_end=0; break; }
        sleep 1
      done
      kill -KILL ${shells
        .map(({ processId }) => processId)
        .toReversed()
        .join(' ')}
      exit "$pl_end"
    ) 2>/dev/null`)

/** Says so where it is what runs in front in the terminal of another login that keeps the port open, or any where none is named. */
export const listensInFront = (shell: Keeper, port: string) =>
  typedAtOnce(`
    (
      ${isStill(shell)} || exit
      pl_group=${field(shell, 8)}
      for pl_id in $(ss -ltnp ${port && `'sport = :${port}'`} | grep -o 'pid=[0-9]*' | cut -c 5-); do
        grep -qsE "\\) [^ZT] [0-9]+ $pl_group " "/proc/$pl_id/stat" && echo listens && exit
      done
    ) 2>/dev/null`)

/** Ends what only shows a log in the terminal of another login: nobody will see it there any more, and it would stay for ever. */
export const endTails = (shell: Keeper) =>
  typedAtOnce(`
    (
      ${isStill(shell)} || exit
      pl_terminal=${field(shell, 7)}
      kill $(grep -lsE "\\((tail|journalctl)\\) [A-Z]( [0-9]+){3} $pl_terminal " /proc/[0-9]*/stat | cut -d / -f 3)
    ) 2>/dev/null`)

/** Also of a folder that a first publish will make. Simple tools know only those that are there. */
export const realPathOf = (folder: string) =>
  `$({ readlink -m ${shellPath(folder)} || readlink -f ${shellPath(folder)}; } 2>/dev/null)`

/**
 * Leaves a mark for the folder that a run works in, unless others have one there, and prints it or them, with the terminal of
 * each: 0 where the line to it is lost. Its name says all: whose state, which folder, which shell. A run is over when its
 * state is gone. One whose shell is gone may only have lost its line: where that counts as the end, its state goes too, so
 * that it ends at its next login and writes over nothing.
 */
export const claim = (folder: string, oldMark: string, lostAreOver: boolean) =>
  typedAtOnce(`
    rm -f ${oldMark}
    pl_site=${realPathOf(folder)} &&
    pl_site=$(echo "$pl_site" | cksum | cut -d ' ' -f 1); pl_mark=$pl_dir.$pl_site.$$
    [ -d "$pl_dir" ] && [ "$pl_site" ] && : >|"$pl_mark" && echo "$pl_mark" &&
      for pl_f in "$pl_tmp"/pelora-shell.*."$pl_site".*; do
        case $pl_f in "$pl_dir".*) continue;; esac
        if [ ! -d "/proc/\${pl_f##*.}" ] && ${lostAreOver}; then rm -rf "$pl_f" "\${pl_f%.*.*}"
        elif [ -d "\${pl_f%.*.*}" ]; then
          echo "$(stat -c "%U %Y" "$pl_f") $(cut -d ' ' -f 7 "/proc/\${pl_f##*.}/stat" 2>/dev/null)"
          rm -f "$pl_mark"
        fi
      done`)
