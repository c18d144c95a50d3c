import { shellPath, shq } from '@kelvaron/shared'
import { inPlainShell } from './remote-shell-text.ts'

/**
 * `scp` gives each folder that it fills the rights of the one on this computer. On the server these may be others: the web
 * server could no longer read the site, or write its uploads.
 */

const LIST = `LC_ALL=C find . -type d ! -path '*[[:cntrl:]]*' -exec stat -c '%a %n' {} + 2>/dev/null`

/** Makes the folder, and prints the name of a file on the server that holds all rights below it. */
export const noteRights = (folder: string) =>
  inPlainShell(
    `mkdir -p ${shellPath(folder)} && cd ${shellPath(folder)} && pl_rights=$(mktemp) && { ${LIST} >"$pl_rights"; echo "$pl_rights"; }`,
  )

/** Somebody may have put a link into the place of a folder meanwhile, and what that leads to must stay as it is. */
const IN_PLACE = `(cd "$pl_path" && [ "$(pwd -P)" = "$pl_top\${pl_path#.}" ] && chmod "$pl_mode" .)`

/**
 * Where the group may write into the folder, colleagues publish there with logins of their own. Each new file would be closed
 * to them.
 */
const shareNew = (note: string) =>
  `grep -q '[2367][0-7] [.]$' ${note} && find . -newer ${note} ! -type l -user "$(id -u)" -perm -040 -exec chmod g+w {} + 2>/dev/null`

export const bringBackRights = (folder: string, note: string) =>
  inPlainShell(
    `cd ${shellPath(folder)} && { ${shareNew(shq(note))}; pl_top=$(pwd -P); } && ${LIST} | grep -vxFf - ${shq(note)} | ` +
      `while read -r pl_mode pl_path; do ${IN_PLACE}; done; rm -f ${shq(note)}`,
  )
