import { COMMAND_SECRETS } from './command-secrets.ts'

/**
 * Finds keys, tokens and passwords in free text, to remove them from what is logged or sent, and to refuse text that must never contain a
 * secret.
 */
type SecretFinding = {
  start: number
  /** The position after the secret's last character. */
  end: number
  /** The kind of secret, in plain words. */
  label: string
}

type SecretRule = {
  label: string
  /** In lower case. The pattern is only tried on texts that contain one of them, in upper or lower case. */
  keywords: string[]
  pattern: RegExp
  /** The secret is the pattern's first group, not the whole match. */
  group?: true
  /** If this returns false for a match, it isn't a secret. */
  plausible?: (value: string) => boolean
}

export const SECRET_MARKER = '[secret removed]'

/** All secrets in a text, by position and without overlaps. Of two that overlap, the earlier one wins, then the longer one. */
export function findSecrets(text: string): SecretFinding[] {
  const kept: SecretFinding[] = []
  for (const finding of allMatches(text)) if (finding.start >= (kept.at(-1)?.end ?? 0)) kept.push(finding)
  return kept
}

/** Replaces every finding with a marker. By default these are the matches of all rules; callers may pass their own, sorted by position. */
export function redactSecrets(text: string, found: readonly Pick<SecretFinding, 'end' | 'start'>[] = allMatches(text)): string {
  let redacted = ''
  let end = 0
  for (const finding of found) {
    // If two findings overlap, the rest of the second is secret too.
    if (finding.start >= end) redacted += text.slice(end, finding.start) + SECRET_MARKER
    end = Math.max(end, finding.end)
  }
  return end === 0 ? text : redacted + text.slice(end)
}

/** Whether a field's name says that it holds a secret. */
function isSecretName(name: string): boolean {
  return /pass(?:word|wd|phrase|code)|(?<!by|com|sur|tres)pass$|^(?:pwd?|pin|otp|jwt|bearer)$|secret|tokens?$|api[-_ ]?key|authorization|cookie|credential|(?:private|access)[-_ ]?key/i.test(
    name,
  )
}

/** Whether a field holds a secret, judged by its name or by the fields beside it, as in lists of variables and filled-in forms. */
export function isSecretField(fields: object, field: string): boolean {
  if (field !== 'value') return isSecretName(field)
  return Object.entries(fields).some(
    ([name, beside]) => name !== field && typeof beside === 'string' && beside.length <= MAX_NAME_LENGTH && isSecretName(beside),
  )
}
const MAX_NAME_LENGTH = 60

/** Whether the whole value is a template or a placeholder instead of a real value. */
export function isPlaceholder(value: string): boolean {
  if (/^(?:password|passwd|pass|secret|x{3,}|\*+)$/i.test(value) || /^(.)\1{3,}$/s.test(value)) return true
  const rest = value.replace(
    /\$\{[^}]{1,50}\}|\{\{[^}]{1,50}\}\}|\{[^}]{1,50}\}|%[A-Z_]{1,30}%|\$[A-Z_][A-Z\d_]{0,30}|\$\([^)]{1,50}\)/g,
    '',
  )
  return rest !== value && !/[\p{L}\p{N}]/u.test(rest)
}

/** Whether a value mixes digits and letters, as generated keys do. */
export function isMixed(value: string): boolean {
  return /\d/.test(value) && /[a-z]/i.test(value)
}

const isGenerated = (value: string) => isMixed(value) && !isPlaceholder(value)

/** A rule for keys that their maker always begins with the same characters. */
const key = (label: string, keyword: string, pattern: RegExp): SecretRule => ({
  label,
  keywords: [keyword],
  pattern,
  plausible: isGenerated,
})

/** What may come between a name and its value. In JSON within a JSON string, quotes are preceded by backslashes. */
const QUOTE = String.raw`(?:\\{0,7}["'\x60])?`
const SETS = String.raw`${QUOTE}\s{0,3}[:=]\s{0,3}${QUOTE}`

const RULES: SecretRule[] = [
  {
    label: 'private key',
    keywords: ['private key'],
    // A key that was cut off counts up to the end of the text.
    pattern: /-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----[\s\S]*?(?:-----END [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----|$)/g,
  },
  key('Anthropic key', 'sk-ant-', /\bsk-ant-[\w-]{16,}/g),
  key('OpenRouter key', 'sk-or-', /\bsk-or-[\w-]{16,}/g),
  key('OpenAI key', 'sk-', /\bsk-[\w-]{20,}/g),
  key('xAI key', 'xai-', /\bxai-[\w-]{20,}/g),
  key('Groq key', 'gsk_', /\bgsk_\w{20,}/g),
  key('Google API key', 'aiza', /\bAIza[\w-]{30,}/g),
  key('Google sign-in secret', 'gocspx-', /\bGOCSPX-[\w-]{20,}/g),
  key('Google access token', 'ya29.', /\bya29\.[\w.-]{20,}/g),
  key('Hugging Face token', 'hf_', /\bhf_\w{20,}/g),
  key('GitHub token', 'gh', /\bgh[pousr]_\w{20,}/g),
  key('GitHub token', 'github_pat_', /\bgithub_pat_\w{20,}/g),
  key('GitLab token', 'glpat-', /\bglpat-[\w-]{16,}/g),
  key('Slack token', 'xox', /\bxox[a-z]-[\w-]{10,}/g),
  key('Slack token', 'xapp-', /\bxapp-[\w-]{10,}/g),
  key('Slack webhook', 'hooks.slack.com', /\bhttps:\/\/hooks\.slack\.com\/\w+\/[\w/]{20,}/g),
  key('Discord webhook', '/api/webhooks/', /\bhttps:\/\/[\w.]*discord(?:app)?\.com\/api\/webhooks\/\d+\/[\w-]{20,}/g),
  key('Telegram bot token', ':aa', /(?<!\d)\d{8,10}:AA[\w-]{30,}/g),
  key('Stripe key', '_live_', /\b[sr]k_live_\w{16,}/g),
  key('Stripe key', '_test_', /\b[sr]k_test_\w{16,}/g),
  key('Stripe webhook secret', 'whsec_', /\bwhsec_[\w+/=]{16,}/g),
  key('AWS access key', 'akia', /\bAKIA[A-Z0-9]{16}\b/g),
  key('AWS access key', 'asia', /\bASIA[A-Z0-9]{16}\b/g),
  key('Azure storage key', 'accountkey=', /\bAccountKey=[\w+/=]{40,}/gi),
  key('npm token', 'npm_', /\bnpm_\w{30,}/g),
  key('PyPI token', 'pypi-', /\bpypi-[\w-]{30,}/g),
  key('SendGrid key', 'sg.', /\bSG\.[\w-]{16,}\.[\w-]{16,}/g),
  key('DigitalOcean token', '_v1_', /\bdo[opr]_v1_\w{32,}/g),
  key('Shopify token', 'shp', /\bshp(?:at|ca|pa|ss)_\w{20,}/g),
  key('Linear key', 'lin_api_', /\blin_api_\w{20,}/g),
  key('Notion token', 'ntn_', /\bntn_\w{20,}/g),
  key('Figma token', 'figd_', /\bfigd_[\w-]{20,}/g),
  key('Databricks token', 'dapi', /\bdapi[a-f0-9]{32}/g),
  key('Perplexity key', 'pplx-', /\bpplx-\w{20,}/g),
  key('Cerebras key', 'csk-', /\bcsk-\w{20,}/g),
  key('Fireworks key', 'fw_', /\bfw_\w{20,}/g),
  key('Replicate token', 'r8_', /\br8_\w{20,}/g),
  key('Tavily key', 'tvly-', /\btvly-[\w-]{16,}/g),
  key('Mailgun key', 'key-', /\bkey-[a-f0-9]{32}\b/g),
  key('Twilio key', 'sk', /\bSK[a-f0-9]{32}\b/g),
  key('Vault token', 'hvs.', /\bhvs\.[\w-]{20,}/g),
  key('Grafana token', 'glsa_', /\bglsa_\w{20,}/g),
  key('Supabase token', 'sbp_', /\bsbp_\w{20,}/g),
  key('Atlassian token', 'atatt', /\bATATT[\w=-]{20,}/g),
  key('Airtable token', 'pat', /\bpat\w{14}\.[a-f0-9]{32,}/g),
  key('Notion token', 'secret_', /\bsecret_[A-Za-z0-9]{32,}/g),
  key('Google refresh token', '1//', /(?<![\w/])1\/\/0[\w-]{20,}/g),
  key('private key', 'age-secret-key-', /\bAGE-SECRET-KEY-1[A-Z0-9]{30,}/g),
  key('signed token', 'eyj', /\beyJ[\w-]{8,}\.[\w-]{8,}(?:\.[\w-]*)?/g),
  {
    label: 'sign-in header',
    keywords: ['bearer', 'authorization'],
    pattern: /\b(?:Bearer|Authorization["']?\s{0,3}[:=]\s{0,3}["']?(?:Basic|Token|ApiKey))\s{1,3}([\w.~+/=-]{8,})/gi,
    group: true,
    plausible: isGenerated,
  },
  {
    label: 'sign-in header',
    keywords: ['authorization:', 'cookie:'],
    pattern: /\b(?:authorization: ?|cookie: ?[\w.-]{1,60}=)([\w.~+/=%-]{16,4000})/gi,
    group: true,
    plausible: isGenerated,
  },
  {
    label: 'key in an address',
    keywords: ['?key=', '&key='],
    pattern: /[?&]key=(\w{20,200})(?![\w-])/g,
    group: true,
    plausible: isGenerated,
  },
  {
    label: 'password in an address',
    keywords: ['://'],
    pattern: /\b[a-z][a-z\d+.-]{1,20}:\/\/[^\s/:@]{0,100}:([^\s/@]{1,200})@/gi,
    group: true,
    plausible: (value) => !isPlaceholder(value),
  },
  {
    label: 'password',
    keywords: ['password', 'passwd', 'passphrase', 'pwd', 'passwort', '_pass'],
    pattern: new RegExp(
      String.raw`(?:passw(?:ord|d|ort)|passphrase|pwd|_pass)${SETS}((?:[^\s"'\x60,;&\\]|\\(?!\\{0,7}["'\x60])){6,200})`,
      'gi',
    ),
    group: true,
    plausible: isGenerated,
  },
  {
    label: 'key or token',
    keywords: ['secret', 'token', 'key', '_auth'],
    pattern: new RegExp(
      String.raw`(?:secret|token|_auth|(?:api|access|private|secret|auth)[-_ ]?key)${SETS}([\w.~+/=$!@#%^*-]{8,200})`,
      'gi',
    ),
    group: true,
    plausible: isGenerated,
  },
  {
    label: 'key or token',
    keywords: ['key', 'token'],
    // Services quote the key that they refuse: "Incorrect API key provided: …".
    pattern: /\b(?:api|access|auth|secret)[-_ ]?(?:key|token)(?: [a-z]{2,10}){0,2}:?[ \t]["'\x60“]?([\w.~+/=-]{16,200})/gi,
    group: true,
    plausible: isGenerated,
  },
  ...COMMAND_SECRETS.map((given): SecretRule => ({ label: 'password or key', group: true, plausible: isGenerated, ...given })),
]

/** The findings of all rules, including those that overlap. Sorted by start, then the longest first, then by the rules' order. */
export function allMatches(text: string): SecretFinding[] {
  const lower = text.toLowerCase()
  const findings: SecretFinding[] = []
  for (const { label, keywords, pattern, group, plausible } of RULES) {
    if (!keywords.some((keyword) => lower.includes(keyword))) continue
    for (const match of text.matchAll(pattern)) {
      const value = (group && match[1]) || match[0]
      if (plausible && !plausible(value)) continue
      // The group always comes last in its pattern, or just before one closing character.
      const start = match.index + match[0].lastIndexOf(value)
      findings.push({ start, end: start + value.length, label })
    }
  }
  return findings.sort((one, other) => one.start - other.start || other.end - one.end)
}
