import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { KnownMemory, Person } from './report-redactor.ts'

export type Learn = { memory: (memory: KnownMemory) => void; person: (person: Person) => void }

/** Collects the people and memories named in a file of a chat, be it text or JSON. */
export function learnFrom(content: string, learn: Learn): void {
  // Searches outward from each "@". A regular expression would be tried at every letter of a long text.
  for (let at = content.indexOf('@'); at >= 0; at = content.indexOf('@', at + 1)) {
    const start = at - (LOCAL.exec(content.slice(Math.max(0, at - 64), at))?.[0].length ?? 0)
    DOMAIN.lastIndex = at + 1
    const end = at + 1 + (DOMAIN.exec(content)?.[0].length ?? 0)
    if (start === at || end === at + 1) continue
    const [email, before] = [content.slice(start, end), content.slice(Math.max(0, start - REACH), start)]
    const name = /[>)]/.test(content[end] ?? '') ? NAMED.exec(before)?.[1] : undefined
    if (name) learn.person({ email, name: name.replace(LABEL, '') })
    else if (/^(?:\\*["\n]|\\+n|$)/.test(content.slice(end, end + 9)) && ALONE.test(before)) learn.person({ email })
  }
  for (let at = content.indexOf('"data-memory"'); at >= 0; at = content.indexOf('"data-memory"', at + 1)) {
    const end = content.indexOf('\n', at)
    learnMemories(content.slice(content.lastIndexOf('\n', at) + 1, end < 0 ? undefined : end), learn)
  }
}

/** How far before an address the name of its owner can begin. */
const REACH = 150
const LOCAL = /[\w.+-]+$/
const DOMAIN = /(?:[\w-]{1,63}\.){1,8}[A-Za-z]{2,24}/y
const WORD = String.raw`[\p{Lu}\p{Lt}\p{Lo}][\p{L}\p{M}'’.-]{0,30}`
/** Matches `Nora Reed <nora@example.com>`, the format of email and git. */
const NAMED = new RegExp(
  String.raw`(${WORD}(?: (?:(?:al|bin|da|de|del|den|der|di|la|le|van|von) ){0,2}${WORD}){0,4})[\\"']{0,4} {0,3}[<(]$`,
  'u',
)
const LABEL = /^(?:(?:Author|Bcc|By|Cc|Dear|From|Hello|Hi|To|User) )+/
/** Matches a line or field that contains only an address, perhaps after a label. */
const ALONE = /(?:^|["\n]|\\n)(?:[\w. -]{1,30}[:=] ?)?$/

function learnMemories(line: string, { memory }: Learn) {
  const look = (value: unknown): void => {
    if (typeof value !== 'object' || value === null) return
    if (isRecord(value) && value.type === 'data-memory' && isRecord(value.data) && Array.isArray(value.data.memories)) {
      for (const each of value.data.memories as unknown[])
        if (isRecord(each) && typeof each.name === 'string' && typeof each.text === 'string') memory({ name: each.name, text: each.text })
    }
    Object.values(value).forEach(look)
  }
  try {
    look(JSON.parse(line))
  } catch {
    // This is half a line, or text that merely mentions such a part.
  }
}
