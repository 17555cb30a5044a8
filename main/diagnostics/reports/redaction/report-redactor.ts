import { isSecretField, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'
import { LOCAL_SECRET, redactUrlQueries } from '../../exceptions/scrubber.ts'
import { sizeMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { redactChatFiles, type RecordFile } from './chat-files.ts'
import { learnFrom, type Learn } from './learn.ts'
import { addressFinder, type Finder, homeFinder, type Literal, literalFinder, TOKENS } from './literals.ts'
import { decodedReadingsOf, replaced, spelled, type Span } from './readings.ts'
import { createStructural } from './structural.ts'
import { secretsIn } from '../../exceptions/secrets-in.ts'

/** Someone whose name and address no report may contain. The address may be empty. */
export type Person = { email: string; name?: string }
export type KnownMemory = { name: string; text: string }

/** What a redactor removes. */
export type KnownFacts = {
  people: readonly Person[]
  login?: string
  home?: string
  computers: readonly string[]
  chatIds: readonly string[]
  /** The chat that the report is about. Its id is kept. */
  chatId?: string
  memories?: readonly KnownMemory[]
  /** Keys and tokens that the app stores. */
  secrets?: readonly string[]
}

export type ReportRedactor = {
  /** Removes names, addresses, the home folder, other chats' ids, memories and secrets. */
  text: (text: string) => string
  /** Like `text`, for log lines. Also removes the queries of web addresses and the ids of deleted chats. */
  log: (text: string) => string
  /** Applies `text` to every string and key in a value. A value whose key names a secret is removed completely. */
  deep: (value: unknown) => unknown
  /** Replaces what a chat's record says about other chats and memories by its size. */
  structural: (record: unknown) => unknown
  /**
   * Redacts a chat's files. Also removes the people and memories named in them, both here and in later calls. `sentAs` returns what is sent
   * of each file; by default, its records in their structural form.
   */
  chatFiles: (files: readonly RecordFile[], sentAs?: (file: RecordFile) => string) => RecordFile[]
}

/** Mailbox names that stand for a role, not a person, and words that programs put before the "@". */
const ROLES = new Set(
  'abuse accounts admin administrator billing bot careers contact dev feedback git hello help hi hr info inquiries jobs legal mail marketing me news newsletter no-reply noreply notifications office orders post postmaster press privacy root sales security service support team test user webmaster'.split(
    ' ',
  ),
)
const SHORTEST_ADDRESS_NAME = 3
/** A server on this computer may accept "test" as a key. */
const SHORTEST_SECRET = 8
/** A chat about a customer list can name thousands of people, whose first names would remove ordinary words from every text. */
const MOST_PEOPLE = 500
const [SHORT, MOST_SHORT] = [40, 10_000]
/** Model names, which don't identify a person's computer. */
const COMPUTER_MODEL =
  /^(?:apple )?(?:i?mac|mac ?book(?: ?(?:air|pro|neo))?|mac ?(?:mini|pro|studio)|surface(?: ?(?:pro|laptop|go|book))?|thinkpad|chromebook|desktop|laptop|pc|computer|localhost|linux|ubuntu|debian|fedora|windows)[\d .]*$/i

/**
 * Redacts a report's texts, so that they may leave the computer. It learns from the chats that it processes, so use a new one for each
 * report.
 */
export function createReportRedactor(facts: KnownFacts): ReportRedactor {
  const people = new Map<string, Person>()
  const memories = new Map<string, { alias: string; texts: Set<string> }>()
  let finders: Finder[] = []
  /** The reported chat's id in the form in which it is sent. */
  let ownId: string | undefined
  /** Caches short texts, since the names of fields, kinds and ids occur in every record. */
  const short = new Map<string, string>()

  const aliasOf = (name: string) => {
    const known = memories.get(name) ?? { alias: `[memory ${memories.size + 1}]`, texts: new Set<string>() }
    memories.set(name, known)
    return known.alias
  }
  const learn: Learn = {
    person({ email, name }) {
      if (people.size < MOST_PEOPLE) people.set(`${email.toLowerCase()}\n${name ?? ''}`, { email, name })
    },
    memory({ name, text }) {
      aliasOf(name)
      // Chats are shown a memory's first line, so remove that too.
      for (const each of [text, text.split('\n', 1)[0]]) memories.get(name)?.texts.add(each.trim())
    },
  }

  function compile() {
    short.clear()
    const persons = Array.from(people.values())
    const known = Array.from(memories, ([name, memory]) => ({ name, ...memory }))
    ownId =
      facts.chatId &&
      withoutTellingWords(facts.chatId, [facts.login, ...persons.flatMap(({ email, name }) => [name, ...addressNames(email)])])
    const literals: Literal[] = [
      ...(facts.secrets ?? [])
        .filter(({ length }) => length >= SHORTEST_SECRET)
        .map((text) => ({ text, token: SECRET_MARKER, anywhere: true as const })),
      { text: facts.chatId ?? '', token: ownId ?? '' },
      ...known.flatMap(({ texts }) =>
        Array.from(texts, (text) => ({ text, token: sizeMark(text.length, 'memory'), anywhere: true as const })),
      ),
      ...persons.map(({ name = '' }) => ({ text: name, token: TOKENS.name })),
      { text: facts.login ?? '', token: TOKENS.login },
      ...persons.flatMap(({ email }) => addressNames(email)).map((text) => ({ text, token: TOKENS.emailName })),
      ...facts.computers.flatMap(computerNames).map((text) => ({ text, token: TOKENS.computer })),
      ...known.filter(({ name }) => name.includes('-')).map(({ alias, name }) => ({ text: name, token: alias })),
      ...facts.chatIds.filter((id) => id !== facts.chatId && id.includes('-')).map((text) => ({ text, token: TOKENS.otherChat })),
    ]
    finders = [homeFinder(facts.home), secretFinder, addressFinder(persons.map(({ email }) => email)), literalFinder(literals)]
  }

  const find = (text: string): Span[] =>
    decodedReadingsOf(text).flatMap((reading) =>
      finders.flatMap((finder) => finder(reading.text)).map(({ end, start, token }) => ({ ...reading.placeOf(start, end), token })),
    )
  const text = (given: string) => {
    const known = short.get(given)
    if (known !== undefined) return known
    const result = replaced(given, find(given))
    if (given.length <= SHORT && short.size < MOST_SHORT) short.set(given, result)
    return result
  }
  const deep = (value: unknown, isSecret = false): unknown => {
    if (typeof value === 'string') return isSecret && value ? SECRET_MARKER : text(value)
    if (Array.isArray(value)) return value.map((item) => deep(item, isSecret))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(
      Object.entries(value).map(([key, item]) =>
        isStructure(key, item) ? [key, item] : [isStructure(key) ? key : text(key), deep(item, isSecret || isSecretField(value, key))],
      ),
    )
  }

  for (const person of facts.people) learn.person(person)
  for (const memory of facts.memories ?? []) learn.memory(memory)
  compile()
  const structural = createStructural({ aliasOf, chatId: facts.chatId })
  return {
    text,
    // Remove queries first: a marker inside one would look like its end.
    log: (given) => text(redactUrlQueries(given)).replace(CHAT_ID, (id) => (id === ownId ? id : TOKENS.otherChat)),
    deep: (value) => deep(value),
    structural,
    chatFiles(files, sentAs) {
      for (const { content } of files) learnFrom(content, learn)
      compile()
      if (!sentAs) return redactChatFiles(files, { deep, find, shape: structural })
      return redactChatFiles(
        files.map((file) => ({ name: file.name, content: sentAs(file) })),
        { deep, find, shape: (record) => record },
      )
    },
  }
}

const CHAT_ID = /(?<![\w-])(2\d{3}-\d\d-\d\d)(?:-[a-z\d]+)*(-[a-z\d]{6})(?![\w-])/g
const SECRET_WORDS = /(?:^|-)(?:pass[a-z]*|pwd|pin|secret|token|key)-|[a-z\d]{16}/

/** Cleans a chat's id, which contains the chat's first words. If these include a name or secret, only the day and the end are kept. */
function withoutTellingWords(id: string, names: readonly (string | undefined)[]): string {
  const tells = (name = '') => {
    const words = spelled(name)
      .replace(/\p{M}/gu, '')
      .toLowerCase()
      .match(/[a-z\d]+/g)
    return words !== null && `-${id}-`.includes(`-${words.join('-')}-`)
  }
  return SECRET_WORDS.test(id) || names.some(tells) ? id.replace(CHAT_ID, '$1$2') : id
}

/** The part of an address before the "@", with and without its tag. Empty if it doesn't name a person. */
function addressNames(email: string): string[] {
  const at = email.lastIndexOf('@')
  const name = email.slice(0, Math.max(0, at))
  return Array.from(new Set([name, name.replace(/\+.*$/, '')])).filter(
    (each) => each.length >= SHORTEST_ADDRESS_NAME && !ROLES.has(each.toLowerCase()),
  )
}

/** A computer's name with and without the network's domain. */
const computerNames = (name: string): string[] =>
  Array.from(new Set([name.trim(), name.trim().replace(/\.[\w.-]+$/, '')])).filter((each) => !COMPUTER_MODEL.test(each))

// A person's login can be "user" or "text". If these words were replaced in a record's own structure, it would become unreadable.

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

/** Whether a key belongs to the record's structure. With a value, whether the whole field does. */
function isStructure(key: string, value?: unknown): boolean {
  return value === undefined ? KEYS.has(key) : KIND_KEYS.has(key) && typeof value === 'string' && KINDS.has(value)
}

const secretFinder: Finder = (reading) => {
  const served = Array.from(reading.includes('://') ? reading.matchAll(LOCAL_SECRET) : [], (match) => ({
    start: match.index + match[1].length,
    end: match.index + match[0].length,
  }))
  return [...secretsIn(reading), ...served].map(({ end, start }) => ({ start, end, token: SECRET_MARKER }))
}
