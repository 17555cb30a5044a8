import { COMMAND_SECRETS } from '@tesselwick/shared/command-secrets.ts'
import { allMatches, isMixed, isPlaceholder, redactSecrets, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'

type Rule = {
  keywords: readonly string[]
  /** Its last group is the secret, which stands at the match's end. */
  pattern: RegExp
  isSecret: (value: string) => boolean
}

const NO_PASSWORD =
  /^(?:true|false|null|undefined|none|string|text|boolean|number|required|invalid|incorrect|correct|wrong|missing|empty|expired|changed|saved|flag|option|field|from|stdin)[^\p{L}\p{N}]*$|^[[<$]/iu

/** What people and programs call a password. A report's text has its letters taken apart from their marks. */
const PASSWORD_WORDS = [
  'mot de passe',
  'contraseña',
  'senha',
  'wachtwoord',
  'lösenord',
  'hasło',
  'пароль',
  '密码',
  '密碼',
  'パスワード',
  '비밀번호',
  'kennwort',
  'parola',
  'clave',
  'passord',
  'adgangskode',
  'salasana',
  'heslo',
  'şifre',
  'jelszó',
  'κωδικός',
  'كلمة المرور',
  'סיסמה',
  'पासवर्ड',
  'wifi key',
  'wi-fi key',
  'network key',
]
  .flatMap((word) => [word, word.normalize('NFKD')])
  .join('|')
const PASSWORD = String.raw`(?:passw(?:or[dt]|d)|passphrase|passcode|pwd|\bpw|${PASSWORD_WORDS})`
/** `DB_PASS` is one, and `bypass` is none. */
const NAMED = String.raw`(?:${PASSWORD}|secret|(?<!by|com|sur|tres)pass)`
const PASSWORD_KEYWORDS = ['pass', 'pw', 'secret', ...PASSWORD_WORDS.split('|')]
/** Between a name and its value, also in Markdown, XML and other languages' code. */
const SETS = String.raw`[*_]{0,2}\\*["'\x60]?\s{0,3}(?:[:=：]>?|>)[*_]{0,2}\s{0,3}\\*`
const isPassword = (value: string) => !NO_PASSWORD.test(value) && !isPlaceholder(value)
/** The app's own ids tell nobody anything, and a log is of no use without them. */
const isKey = (value: string) =>
  isMixed(value) && !isPlaceholder(value) && !/^(?:[a-z]{2,5}_[\dA-Z]{26}$|\d{4}-\d\d-|[\da-f]{8}-[\da-f]{4}-)/.test(value)

/** What is found only here: a word too many is no loss to a log or a report, while elsewhere it would refuse what the person writes. */
const RULES: readonly Rule[] = [
  ...COMMAND_SECRETS.map((given) => ({ ...given, isSecret: isPassword })),
  {
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(String.raw`${NAMED}${SETS}["'\x60]?([^\s"'\x60,;&\\]{4,200})`, 'gi'),
    isSecret: isPassword,
  },
  {
    // Several words, in quotes.
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(String.raw`${NAMED}${SETS}(["'\x60])((?:(?!\1)[^\n\\]){4,200})(?=\\*\1)`, 'gi'),
    isSecret: isPassword,
  },
  {
    // Several words to the end of the sentence or line.
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(
      String.raw`(?:${PASSWORD}${SETS}|\b(?:my|mein) ${PASSWORD} (?:is|ist) )((?:[^\s"'\x60\\,;.*]{1,30} ){1,9}[^\s"'\x60\\,;.*]{1,30})(?=\s?(?:[."'\x60\\\n]|$))`,
      'gi',
    ),
    isSecret: (value) => !/^[[<$]/.test(value),
  },
  {
    // "the password for the router is …"
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(
      String.raw`${PASSWORD}(?: [^\s.,:;]{1,20}){0,5}? (?:is|ist|was|war|lautet|est|es)[ \t]{1,3}["'\x60“]?([^\s"'\x60,;“”]{4,200})`,
      'gi',
    ),
    isSecret: isMixed,
  },
  {
    // "my password is swordfish."
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(
      String.raw`\b(?:my|mein) ${PASSWORD} (?:is|ist|was|war)[ \t]{1,3}["'\x60“]?([^\s"'\x60,;.“”]{4,200})(?=[,;.\n"'\x60”\\]|$)`,
      'gi',
    ),
    isSecret: isPassword,
  },
  {
    // In a table, on the next line, or with nothing between.
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(String.raw`${PASSWORD}[*_]{0,2}[ \t\n|]{1,5}([^\s"'\x60,;|()]{6,200})`, 'gi'),
    isSecret: isMixed,
  },
  {
    // A program's option, and a line of `.netrc`.
    keywords: ['--pass', 'login '],
    pattern: /(?:(?<![\w-])--pass(?:word|wd|phrase)?|\blogin \S{1,100} password)[ \t]{1,3}["'\x60]?([^\s"'\x60,;]{4,200})/gi,
    isSecret: isPassword,
  },
  {
    keywords: ['sudo'],
    pattern: /\becho ["']?([^\s"'|]{4,200})(?=["']? ?\| ?sudo)/g,
    isSecret: isPassword,
  },
  {
    // `STRIPE_KEY=…`, `_auth=…`, `JSESSIONID=…`
    keywords: ['key', 'token', 'secret', 'auth', 'sid', 'session', 'signature', 'bearer'],
    pattern: new RegExp(
      String.raw`(?:key|token|secret|auth|sid|session[-_]?id|signature|bearer)(?:[ _-][a-z\d]{1,10})?${SETS}["'\x60]?((?![/~])[\w.~+/=%:-]{16,1000})`,
      'gi',
    ),
    isSecret: isKey,
  },
  {
    // `{"name": "API_KEY", "value": "…"}`, as lists of variables have it.
    keywords: ['value'],
    pattern: /(?:key|token|secret|password|pass)\\*["'][,\s]{1,9}\\*["']?value\\*["']?\s{0,3}[:=]\s{0,3}\\*["']([^"'\\]{4,1000})/gi,
    isSecret: isPassword,
  },
  {
    // The secret numbers of a JSON Web Key, and the lines of PuTTY's.
    keywords: ['"kty', 'private-lines'],
    pattern: /(?:"(?:k|d|p|q|dp|dq|qi)\\*"\s?:\s?\\*"|Private-Lines: \d{1,3}\s{1,3})((?:[\w+/=-]{4,2000}\s{0,2}){1,60})/g,
    isSecret: isMixed,
  },
  {
    // An address that lets whoever has it in.
    keywords: ['://'],
    pattern:
      /[?&](?:code|sig|key|auth|ticket|sid|session|jwt|otp|pwd?|x-[a-z]{3,4}-(?:signature|credential|security-token))=([^\s&#"'<>]{6,2000})/gi,
    isSecret: isMixed,
  },
  {
    keywords: ['reset', 'verif', 'invit', 'confirm', 'magic', 'activat', 'login', 'webhook', 'private-'],
    pattern: /\/(?:private-|[\w-]{0,20}(?:reset|verif|invit|confirm|magic|activat|login|webhook)[\w-]{0,20}\/)([\w.~=-]{16,1000})/gi,
    isSecret: isKey,
  },
  {
    // A key in the place of a name.
    keywords: ['://'],
    pattern: /:\/\/([^\s/:@"'<>]{16,200})(?=(?::[^\s/@"'<>]{0,200})?@)/g,
    isSecret: isMixed,
  },
  {
    // A password with signs that an address should not have: that is what programs then complain about.
    keywords: ['://'],
    pattern: /:\/\/[^\s/:@"'<>]{0,100}:(?!\d{1,5}(?:\/|$))([^\s"'<>]{1,200})(?=@)/g,
    isSecret: (value) => /[/@]/.test(value) && !value.includes('://') && !isPlaceholder(value),
  },
  {
    // "PIN: 4829", "Your verification code is 482913"
    keywords: ['pin', 'otp', 'puk', 'cvv', 'cvc', 'code'],
    pattern:
      /\b(?:pin|otp|puk|cvv|cvc|(?:verification|security|confirmation|sign-?in|log-?in|one-time|recovery|backup|access) codes?)(?: is)?[:=]?["']? ?["']?(\d{3}[- ]?\d{0,5}(?:[-, \n]{1,2}\d{4,8}){0,19})(?![\d.])/gi,
    isSecret: () => true,
  },
  {
    // The words that open a wallet.
    keywords: ['phrase', 'mnemonic', 'seed'],
    pattern: /\b(?:phrase|mnemonic|seed)(?: words?)?(?: is)?["']?[:=]?\s{1,3}["']?((?:[a-z]{3,8}[ ,]{1,2}){11,23}[a-z]{3,8})\b/gi,
    isSecret: () => true,
  },
  {
    // With some programs, this is a secret's name.
    keywords: ['-secret'],
    pattern: /(?<![\w-])--?secret[ \t]{1,3}["'\x60]?([^\s"'\x60,;]{4,200})/gi,
    isSecret: isMixed,
  },
  {
    // As services quote what they refuse: "Incorrect API key provided: …".
    keywords: ['key', 'token'],
    pattern: /\b(?:key|token)(?: [a-z]{2,10}){0,2}:?[ \t]["'\x60“]?((?!\d{4}-\d\d-)[\w.~+/=-]{16,200})/gi,
    isSecret: isMixed,
  },
  {
    // Programs that tell what they send, such as `curl -v`.
    keywords: ['authorization', 'cookie'],
    pattern: /\b(?:(?:proxy-)?authorization|(?:set-)?cookie)\\*["']?\s{0,3}[:=]\s{0,3}\\*["'\x60]?([^\r\n"'\x60\\]{8,4000})/gi,
    isSecret: (value) => isMixed(value) || /^(?:basic|bearer|token) \w{8}/i.test(value),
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
  const holds = (keywords: readonly string[]) => keywords.some((keyword) => lower.includes(keyword))
  // Many rules share the words for passwords.
  const mayHoldPassword = holds(PASSWORD_KEYWORDS)
  const own = RULES.filter(({ keywords }) => (keywords === PASSWORD_KEYWORDS ? mayHoldPassword : holds(keywords))).flatMap(
    ({ isSecret, pattern }) =>
      Array.from(text.matchAll(pattern)).flatMap((match) => {
        const [value, end] = [match.at(-1) ?? '', match.index + match[0].length]
        return isSecret(value) && !SECRET_MARKER.startsWith(value) ? [{ start: end - value.length, end }] : []
      }),
  )
  return [...allMatches(text), ...own, ...endsOfPrivateKeys(text)].sort((one, other) => one.start - other.start)
}

/** What stands before the last line of a private key: of what programs print, only the end may have been kept. */
function endsOfPrivateKeys(text: string): { start: number; end: number }[] {
  return Array.from(text.matchAll(/-----END [A-Z ]{0,40}PRIVATE KEY/g), ({ index: end }) => {
    let start = end
    while (start > 0 && /[\w+/=\s\\]/.test(text[start - 1])) start--
    return { start, end }
  }).filter(({ end, start }) => text.slice(start, end).trim())
}

export const withoutSecrets = (text: string): string => redactSecrets(text, secretsIn(text))
