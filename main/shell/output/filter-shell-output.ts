/** The credentials between an address's slashes and its host. A password can itself contain "@". */
const URL_USERINFO_PATTERN = /(:\/\/)[^\s/?#"'`<>]+@/g
const CREDENTIAL_NAME = String.raw`[\w-]{0,40}(?:token|password|passwd|passphrase|secret|api[-_]?key|access[-_]?key|private[-_]?key|secret[-_]?key)`
/**
 * Matches `GITHUB_TOKEN=…`, `--password=…` and `&api_key=…`. A comparison (`token==`) has no value, and `PWD` is a folder. The limited
 * length at the start avoids scanning a long run of letters again from each letter.
 */
const CREDENTIAL_FIELD_PATTERN = new RegExp(
  String.raw`(\b${CREDENTIAL_NAME})=(?:"[^"\n]+"|'[^'\n]+'|[^\s&;,"'\x60<>()=][^\s&;,"'\x60<>()]*)`,
  'gi',
)
/** What code can have in place of a literal value: nothing, a variable, or the output of another command. */
const REFERENCE_PATTERN =
  /^(?:(?:[Nn]one|null|nil|undefined|[Tt]rue|[Ff]alse|["']?(?:\$?\{[A-Za-z_][\w.]*\}|\$[A-Z_]{2,})["']?)[\])}:/]*|\$)$/
/** A member or a call with a name that suggests a credential, as in `self.access_token` and `get_secret(`. */
const MEMBER_PATTERN = /^(?=.{0,80}$)(?=.*(?:token|pass|secret|key|env))[a-z_]+(?:(?:\.[a-z_]+)+[[(]?|[[(])$/i
/** A space belongs to the path only if another folder follows within the next one or two words. */
const DRIVE_PATH_PATTERN = /(?<![A-Za-z\d/\\])([A-Za-z]):([\\/](?:[^\s"'`<>|?*:;,]| (?=[\w().-]+(?: [\w().-]+)?\\\w))*)/g

const DEBUGGER_LINES = ['Debugger attached.', 'Waiting for the debugger to disconnect...']
/** The app runs from source files only in development and in tests. */
const IS_DEVELOPMENT = import.meta.filename.endsWith('.ts')

/** A program's output in the shell's own form, with Windows paths as the agent writes them. */
export function filterShellOutput(text: string, { rewriteSeparators = process.platform === 'win32' } = {}): string {
  const clean = rewriteSeparators && /[A-Za-z]:[\\/]/.test(text) ? text.replace(DRIVE_PATH_PATTERN, drivePathInShell) : text
  return IS_DEVELOPMENT ? withoutDebuggerLines(clean) : clean
}

/**
 * Hides passwords in addresses and the values of credential fields. Use it where a text leaves the shell for the model and the transcript,
 * whatever commands it went through. Between commands it must stay as it is.
 */
export function maskCredentials(text: string): string {
  const clean = text.includes('://') ? text.replace(URL_USERINFO_PATTERN, '$1***@') : text
  return clean.replace(CREDENTIAL_FIELD_PATTERN, maskedField)
}

/** Matches a line that only sets a masked field, and an address with masked credentials. */
const MASKED_LINE_PATTERN = new RegExp(
  String.raw`^[ \t]*(?:export[ \t]+)?(${CREDENTIAL_NAME}=\*{3})[ \t\r]*$|(://\*{3}@[^\s/?#"'\x60<>]*)`,
  'gim',
)

/** Finds where a text has the mask in place of a credential, as it does when an agent writes back what it has read. */
export const maskedLinesIn = (text: string): string[] =>
  text.includes('***') ? Array.from(text.matchAll(MASKED_LINE_PATTERN), ([, field, address]) => field ?? address) : []

/** Keeps placeholders for a value unmasked. An agent that reads code and writes it back would otherwise put the asterisks into it. */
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

/** Keeps only the final state of lines that were redrawn. */
export function collapseProgress(text: string): string {
  if (!text.includes('\r')) return text
  const lines = text.split('\n').map((line) => {
    const end = line.endsWith('\r') ? line.length - 1 : line.length
    return line.slice(line.lastIndexOf('\r', end - 1) + 1)
  })
  return lines.join('\n')
}
