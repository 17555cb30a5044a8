// Somebody's login can be "user" or "text". Were these words of a record replaced, nobody could read it any more.

const KEYS = new Set(
  'ask at command content data email error field file from id input kind label message metadata name note output page part path role session set state status summary t text title to type url user value'.split(
    ' ',
  ),
)
const KINDS = new Set(
  'answer ask message part retract rollover session set sites stop assistant session-context system user agent app person done streaming input-available input-streaming output-available output-error reasoning source-url step-start text archived model project starred title unread excerpts summary success failure file folder page chat error'.split(
    ' ',
  ),
)
const KIND_KEYS = new Set(['by', 'field', 'kind', 'realRole', 'role', 'state', 'status', 't', 'type'])

/** Whether a key, or with a value the whole field, is the record's own word rather than anybody's. */
export function isStructure(key: string, value?: unknown): boolean {
  return value === undefined ? KEYS.has(key) : KIND_KEYS.has(key) && typeof value === 'string' && KINDS.has(value)
}
