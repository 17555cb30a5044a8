/** Between an address's slashes and its host. A password may hold an "@" of its own. */
const URL_USERINFO_PATTERN = /(:\/\/)[^\s/?#"'`<>]+@/g
/**
 * `GITHUB_TOKEN=…`, `--password=…`, `&api_key=…`. A comparison (`token==`) has no value, and `PWD` is a folder.
 * The bounded start keeps a long run of letters from being read again from each of them.
 */
const CREDENTIAL_FIELD_PATTERN =
  /(\b[\w-]{0,40}(?:token|password|passwd|passphrase|secret|api[-_]?key|access[-_]?key|private[-_]?key|secret[-_]?key))=(?:"[^"\n]+"|'[^'\n]+'|[^\s&;,"'`<>()=][^\s&;,"'`<>()]*)/gi
/** What code has in the place of a value: none, a variable, or what another command is to tell. */
const REFERENCE_PATTERN =
  /^(?:(?:[Nn]one|null|nil|undefined|[Tt]rue|[Ff]alse|["']?(?:\$?\{[A-Za-z_][\w.]*\}|\$[A-Z_]{2,})["']?)[\])}:/]*|\$)$/
/** A member or a call whose name speaks of a credential, as in `self.access_token` and `get_secret(`. */
const MEMBER_PATTERN = /^(?=.{0,80}$)(?=.*(?:token|pass|secret|key|env))[a-z_]+(?:(?:\.[a-z_]+)+[[(]?|[[(])$/i
/** A blank belongs to the path only where the next word or two lead on to a further folder. */
const DRIVE_PATH_PATTERN = /(?<![A-Za-z\d/\\])([A-Za-z]):([\\/](?:[^\s"'`<>|?*:;,]| (?=[\w().-]+(?: [\w().-]+)?\\\w))*)/g

const DEBUGGER_LINES = ['Debugger attached.', 'Waiting for the debugger to disconnect...']
/** Source files run only in development and in tests. */
const IS_DEVELOPMENT = import.meta.filename.endsWith('.ts')

/**
 * A program's output as the agent may read it: without the passwords of addresses and the values of
 * credential fields, and with a Windows path spelled as the shell takes it.
 */
export function filterShellOutput(text: string, { rewriteSeparators = process.platform === 'win32' } = {}): string {
  let clean = text.includes('://') ? text.replace(URL_USERINFO_PATTERN, '$1***@') : text
  clean = clean.replace(CREDENTIAL_FIELD_PATTERN, maskedField)
  if (rewriteSeparators && /[A-Za-z]:[\\/]/.test(clean)) clean = clean.replace(DRIVE_PATH_PATTERN, drivePathInShell)
  return IS_DEVELOPMENT ? withoutDebuggerLines(clean) : clean
}

/** An agent that reads code and writes it back would put the stars into it, so what only stands for a value stays. */
function maskedField(field: string, name: string, at: number, text: string) {
  const value = field.slice(name.length + 1)
  const expression = text[at + field.length] === '(' ? `${value}(` : value
  return value === name || REFERENCE_PATTERN.test(value) || MEMBER_PATTERN.test(expression) ? field : `${name}=***`
}

function drivePathInShell(_path: string, drive: string, rest: string) {
  return `/${drive.toLowerCase()}${rest.replace(/[\\/]+/g, '/').replace(/\/$/, '')}`
}

function withoutDebuggerLines(text: string) {
  if (!DEBUGGER_LINES.some((line) => text.includes(line))) return text
  const lines = text.match(/[^\n]*\n|[^\n]+$/g) ?? []
  return lines.filter((line) => !DEBUGGER_LINES.some((told) => line.includes(told))).join('')
}

/** A line that was drawn over again and again, as it was left. */
export function collapseProgress(text: string): string {
  if (!text.includes('\r')) return text
  const lines = text.split('\n').map((line) => {
    const end = line.endsWith('\r') ? line.length - 1 : line.length
    return line.slice(line.lastIndexOf('\r', end - 1) + 1)
  })
  return lines.join('\n')
}
