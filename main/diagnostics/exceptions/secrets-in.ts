import { COMMAND_SECRETS } from '@tesselwick/shared/command-secrets.ts'
import { allMatches, isMixed, isPlaceholder, redactSecrets, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'

type Rule = {
  keywords: readonly string[]
  /** The last group is the secret, which must come at the end of the match. */
  pattern: RegExp
  isSecret: (value: string) => boolean
}

const NO_PASSWORD =
  /^(?:true|false|null|undefined|none|string|text|boolean|number|required|invalid|incorrect|correct|wrong|missing|empty|expired|changed|saved|flag|option|field|from|stdin)[^\p{L}\p{N}]*$|^[[<$]/iu

/** Words for "password" that people and programs use. Accents are separate characters here, because the text of a report is decomposed. */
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
  'wpa key',
]
  .flatMap((word) => [word, word.normalize('NFKD')])
  .join('|')
const PASSWORD = String.raw`(?:passw(?:or[dt]|d)|passphrase|passcode|pwd|(?:\b|bind|root)pw|\bpsk|requirepass|${PASSWORD_WORDS})`
/** Matches `DB_PASS`, but not `bypass`. */
const NAMED = String.raw`(?:${PASSWORD}|secret|(?<!by|com|sur|tres)pass)`
const PASSWORD_KEYWORDS = ['pass', 'pw', 'psk', 'secret', ...PASSWORD_WORDS.split('|')]
/** What may come between a name and its value, including in Markdown, XML and the syntax of other languages. */
const SETS = String.raw`[*_]{0,2}\\*["'\x60]?\s{0,3}(?:[:=：]>?|>)[*_]{0,2}\s{0,3}\\*`
const isPassword = (value: string) => !NO_PASSWORD.test(value) && !isPlaceholder(value)
/** The app's own ids reveal nothing, and a log is useless without them. */
const isKey = (value: string) =>
  isMixed(value) && !isPlaceholder(value) && !/^(?:[a-z]{2,5}_[\dA-Z]{26}$|\d{4}-\d\d-|[\da-f]{8}-[\da-f]{4}-)/.test(value)

/**
 * Rules used only for logs and reports, where removing a word too many does no harm. Elsewhere they would reject what the person writes.
 */
const RULES: readonly Rule[] = [
  ...COMMAND_SECRETS.map((given) => ({ ...given, isSecret: isPassword })),
  {
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(String.raw`${NAMED}${SETS}["'\x60]?([^\s"'\x60,;&\\]{4,200})`, 'gi'),
    isSecret: isPassword,
  },
  {
    // Several words in quotes.
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(String.raw`${NAMED}${SETS}(["'\x60])((?:(?!\1)[^\n\\]){4,200})(?=\\*\1)`, 'gi'),
    isSecret: isPassword,
  },
  {
    // `password "…"`, `define('DB_PASSWORD', '…')`, `config["PASSWORD"] = "…"`, `getByLabel('Password').fill('…')`
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(
      String.raw`${PASSWORD}\\*["'\x60]?[\])]{0,2}(?:\.\w{2,20})?[ ,=(]{1,4}\\*["'\x60“]([^\s"'\x60“”\\]{4,200})(?=\\*["'\x60”](?!\s?:))`,
      'gi',
    ),
    isSecret: isPassword,
  },
  {
    keywords: ['identified'],
    pattern: /\bidentified (?:with \S{1,40} )?by (?:password )?\\*["'\x60]([^\s"'\x60\\]{4,200})/gi,
    isSecret: isPassword,
  },
  {
    // Several words up to the end of the sentence or line.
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
      String.raw`${PASSWORD}(?: [^\s.,:;]{1,20}){0,5}? (?:is|ist|was|war|lautet|est|es):?[ \t]{1,3}["'\x60“]?([^\s"'\x60,;“”]{4,200})`,
      'gi',
    ),
    isSecret: isMixed,
  },
  {
    // "my password is swordfish."
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(
      String.raw`\b(?:my|mein) ${PASSWORD} (?:is|ist|was|war):?[ \t]{1,3}["'\x60“]?([^\s"'\x60,;.“”]{4,200})(?=[,;.\n"'\x60”\\]|$)`,
      'gi',
    ),
    isSecret: isPassword,
  },
  {
    // In a table, on the next line, after a dash, or directly after the name.
    keywords: PASSWORD_KEYWORDS,
    pattern: new RegExp(String.raw`${PASSWORD}[*_]{0,2}(?:[ \t\n|]{1,5}| [→–—-] )([^\s"'\x60,;|()]{6,200})`, 'gi'),
    isSecret: isMixed,
  },
  {
    // A command-line option, and a line of `.netrc`.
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
    // `{"name": "API_KEY", "value": "…"}`, as in lists of variables.
    keywords: ['value'],
    pattern: /(?:key|token|secret|password|pass)\\*["'][,\s]{1,9}\\*["']?value\\*["']?\s{0,3}[:=]\s{0,3}\\*["']([^"'\\]{4,1000})/gi,
    isSecret: isPassword,
  },
  {
    // The private values of a JSON Web Key, and the private lines of a PuTTY key.
    keywords: ['"kty', 'private-lines'],
    pattern: /(?:"(?:k|d|p|q|dp|dq|qi)\\*"\s?:\s?\\*"|Private-Lines: \d{1,3}\s{1,3})((?:[\w+/=-]{4,2000}\s{0,2}){1,60})/g,
    isSecret: isMixed,
  },
  {
    // An address that lets in anyone who has it.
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
    // A key in place of a user name.
    keywords: ['://'],
    pattern: /:\/\/([^\s/:@"'<>]{16,200})(?=(?::[^\s/@"'<>]{0,200})?@)/g,
    isSecret: isMixed,
  },
  {
    // A password with characters that aren't valid in an address. Programs quote such addresses in their errors.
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
    // The recovery phrase of a wallet.
    keywords: ['phrase', 'mnemonic', 'seed'],
    pattern: /\b(?:phrase|mnemonic|seed)(?: words?)?(?: is)?["']?[:=]?\s{1,3}["']?((?:[a-z]{3,8}[ ,]{1,2}){11,23}[a-z]{3,8})\b/gi,
    isSecret: () => true,
  },
  {
    // The name of a secret in some programs.
    keywords: ['-secret'],
    pattern: /(?<![\w-])--?secret[ \t]{1,3}["'\x60]?([^\s"'\x60,;]{4,200})/gi,
    isSecret: isMixed,
  },
  {
    // Keys quoted by a service that rejects them: "Incorrect API key provided: …".
    keywords: ['key', 'token'],
    pattern: /\b(?:key|token)(?: [a-z]{2,10}){0,2}:?[ \t]["'\x60“]?((?!\d{4}-\d\d-)[\w.~+/=-]{16,200})/gi,
    isSecret: isMixed,
  },
  {
    // The output of programs that print what they send, such as `curl -v`.
    keywords: ['authorization', 'cookie'],
    pattern: /\b(?:(?:proxy-)?authorization|(?:set-)?cookie)\\*["']?\s{0,3}[:=]\s{0,3}\\*["'\x60]?([^\r\n"'\x60\\]{8,4000})/gi,
    isSecret: (value) => isMixed(value) || /^(?:basic|bearer|token) \w{8}/i.test(value),
  },
  {
    // The beginning of a key in a title or preview that was cut.
    keywords: ['sk-', 'xai-', 'gsk_', 'aiza', 'gh', 'glpat-', 'xox', 'akia', 'hf_', 'npm_', 'eyj'],
    pattern: /\b((?:sk-|xai-|gsk_|AIza|gh[pousr]_|github_pat_|glpat-|xox[a-z]-|AKIA|hf_|npm_|eyJ)[\w-]{3,200})(?=…|\.{3}|"|$)/g,
    isSecret: isMixed,
  },
]

/** Finds every key, token and password in the text of a log or report, sorted by position. */
export function secretsIn(text: string): { start: number; end: number }[] {
  const lower = text.toLowerCase()
  const holds = (keywords: readonly string[]) => keywords.some((keyword) => lower.includes(keyword))
  // Many rules share the password keywords, so check for these only once.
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

/** The text before the last line of a private key, in case only the end of a program's output was kept. */
function endsOfPrivateKeys(text: string): { start: number; end: number }[] {
  return Array.from(text.matchAll(/-----END [A-Z ]{0,40}PRIVATE KEY/g), ({ index: end }) => {
    let start = end
    while (start > 0 && /[\w+/=\s\\]/.test(text[start - 1])) start--
    return { start, end }
  }).filter(({ end, start }) => text.slice(start, end).trim())
}

export const withoutSecrets = (text: string): string => redactSecrets(text, secretsIn(text))
