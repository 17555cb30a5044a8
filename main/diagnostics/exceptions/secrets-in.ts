import { allMatches, isMixed, isPlaceholder, redactSecrets, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'

type Rule = {
  keywords: readonly string[]
  /** Its last group is the secret, which stands at the match's end. */
  pattern: RegExp
  isSecret: (value: string) => boolean
}

const NO_PASSWORD = /^(?:true|false|null|undefined|none|string|text|required|invalid|incorrect|wrong|missing|empty|expired|\[|<|\$)/i

/** What is found only here: a word too many is no loss to a log or a report, while elsewhere it would refuse what the person writes. */
const RULES: readonly Rule[] = [
  {
    keywords: ['pass', 'pwd'],
    pattern: /(?:passw(?:or[dt]|d)|passphrase|passcode|pwd)\\*["'\x60]?\s{0,3}[:=]\s{0,3}\\*["'\x60]?([^\s"'\x60,;&\\]{4,200})/gi,
    isSecret: (value) => !NO_PASSWORD.test(value) && !isPlaceholder(value),
  },
  {
    // Several words, in quotes.
    keywords: ['pass', 'pwd'],
    pattern:
      /(?:passw(?:or[dt]|d)|passphrase|passcode|pwd)\\*["'\x60]?\s{0,3}[:=]\s{0,3}\\*(["'\x60])((?:(?!\1)[^\n\\]){4,200})(?=\\*\1)/gi,
    isSecret: (value) => !NO_PASSWORD.test(value) && !isPlaceholder(value),
  },
  {
    keywords: ['pass'],
    pattern: /\b(?:passwor[dt]|passphrase|passcode) (?:is|ist|was|war)[ \t]{1,3}["'\x60“]?([^\s"'\x60,;“”]{4,200})/gi,
    isSecret: isMixed,
  },
  {
    // A program's option.
    keywords: ['pass', 'secret', 'token', 'key'],
    pattern: /\s--?[a-z-]{0,30}(?:password|passwd|passphrase|secret|token|api-?key|access-?key)[ \t]{1,3}["'\x60]?([^\s"'\x60,;]{4,200})/gi,
    isSecret: isMixed,
  },
  {
    // As services quote what they refuse: "Incorrect API key provided: …".
    keywords: ['key', 'token'],
    pattern: /\b(?:key|token)(?: [a-z]{2,10}){0,2}:?[ \t]["'\x60“]?((?!\d{4}-\d\d-)[\w.~+/=-]{16,200})/gi,
    isSecret: isMixed,
  },
  {
    keywords: ['-u', 'sshpass'],
    pattern: /(?:\s(?:-u|--user)[ =]?["']?[^\s:"']{1,100}:|\bsshpass -p ?["']?)([^\s"']{4,200})/g,
    isSecret: (value) => !isPlaceholder(value),
  },
  {
    // Programs that tell what they send, such as `curl -v`.
    keywords: ['authorization', 'cookie'],
    pattern: /\b(?:(?:proxy-)?authorization|(?:set-)?cookie)\\*["']?\s{0,3}[:=]\s{0,3}\\*["'\x60]?([^\r\n"'\x60\\]{8,4000})/gi,
    isSecret: isMixed,
  },
  {
    // The beginning of a key, where a title or a preview was cut.
    keywords: ['sk-', 'xai-', 'gsk_', 'aiza', 'gh', 'glpat-', 'xox', 'akia', 'hf_', 'npm_', 'eyj'],
    pattern: /\b((?:sk-|xai-|gsk_|AIza|gh[pousr]_|github_pat_|glpat-|xox[a-z]-|AKIA|hf_|npm_|eyJ)[\w-]{3,200})(?=…|\.{3}|"|$)/g,
    isSecret: isMixed,
  },
]

/** Every key, token and password in a text of a log or a report, by where it starts. */
export function secretsIn(text: string): { start: number; end: number }[] {
  const lower = text.toLowerCase()
  const own = RULES.filter(({ keywords }) => keywords.some((keyword) => lower.includes(keyword))).flatMap(({ isSecret, pattern }) =>
    Array.from(text.matchAll(pattern)).flatMap((match) => {
      const [value, end] = [match.at(-1) ?? '', match.index + match[0].length]
      return isSecret(value) && !SECRET_MARKER.startsWith(value) ? [{ start: end - value.length, end }] : []
    }),
  )
  return [...allMatches(text), ...own].sort((one, other) => one.start - other.start)
}

export const withoutSecrets = (text: string): string => redactSecrets(text, secretsIn(text))
