// How command-line programs are given keys and passwords. In each pattern the secret is the last group, which ends the match.

type CommandPattern = { keywords: string[]; pattern: RegExp }

/** In JSON within a JSON string, quotes are preceded by backslashes. */
const QUOTE = String.raw`(?:\\{0,7}["'\x60])?`
/** Another option, a file, an address, a variable or a column type isn't a secret. */
const VALUE = String.raw`${QUOTE}(?![-/~@<]|\.{1,2}\/|\w{2,20}:\/\/|(?:env|file|id)[:=]|[a-z]{2,20}\(\d)((?:[^\s"'\x60;\\]|\\(?!\\{0,7}["'\x60])){6,200})`
const KINDS = String.raw`(?:(?<!next-|page-|request-|starting-|idempotency-)token|passw(?:or)?d|passphrase|(?<!by|com|sur|tres)pass|bearer|(?<!\s--?)secret|(?:api|access|account|auth|private|secret)[_-]?key)`

/** A setting's or option's name, then a space: `aws_secret_access_key …`, `//registry/:_authToken …`, `--api-key …`. */
const NAMED: CommandPattern[] = [
  {
    keywords: ['token', 'pass', 'bearer', 'secret', 'key'],
    pattern: new RegExp(String.raw`(?:(?<=[_.:-])\w{0,20}?|\b(?=[a-z]{3,7}_))${KINDS}${QUOTE}[ \t]{1,3}${VALUE}`, 'gi'),
  },
  {
    keywords: ['token', 'password', 'passphrase', 'secret', 'key'],
    pattern: new RegExp(
      String.raw`(?:(?<=[a-z\d])(?:Token|Password|Passphrase|Secret)|\b(?:api|access|auth|private|secret)Key)${QUOTE}[ \t]{1,3}${VALUE}`,
      'g',
    ),
  },
  { keywords: ['_auth', '--auth'], pattern: new RegExp(String.raw`(?:\b_|--)auth[ \t=]{1,3}${VALUE}`, 'g') },
]

/** A one-letter option, or the position among the arguments. */
const UNNAMED: readonly (readonly [programs: string, before: string])[] = [
  ['7z 7za 7zz mariadb mariadb-dump mysql mysqladmin mysqldump mysqlimport rar sshpass unrar', String.raw`\s-p`],
  ['mongodump mongoexport mongoimport mongorestore mongosh sshpass supabase twine', String.raw`\s-p[ =]`],
  ['az buildah crane docker helm nerdctl oras podman skopeo', String.raw`\slogin\s[^\n;|&]{0,200}?-p[ =]`],
  ['redis-cli', String.raw`\s-a\s?`],
  ['curl http https wget xh', String.raw`\s(?:-[auU]|--(?:auth|proxy-user|user))[ =]?${QUOTE}[^\s:"']{0,100}:`],
  ['curl', String.raw`\s(?:-b|--cookie)[ =]${QUOTE}[\w.-]{1,60}=`],
  ['bcp sqlcmd ssh-keygen unzip zip', String.raw`\s-[NP]\s?`],
  ['ldapadd ldapmodify ldappasswd ldapsearch ldapwhoami security', String.raw`\s-w\s`],
  ['codecov doctl vercel', String.raw`\s-t\s`],
  ['useradd usermod', String.raw`\s(?:-p|--password)\s`],
  ['gem nuget', String.raw`\s(?:-k|--key)\s`],
  ['rpcclient smbclient', String.raw`\s-U\s?${QUOTE}[^\s%"']{1,100}%`],
  ['openssl', String.raw`\spass:`],
  ['nmcli', String.raw`\spassword\s`],
  ['htpasswd', String.raw`\s-\w{0,5}b\w{0,5}\s\S{1,200}\s\S{1,100}\s`],
  ['mc', String.raw`\salias set \S{1,100} \S{1,200} \S{1,200}\s`],
  ['bundle', String.raw`\sconfig\s(?:set\s)?(?:--\w{1,20}\s)?[\w.-]{1,100}\s[\w.-]{1,100}:`],
  [
    'composer poetry',
    String.raw`\sconfig\s(?:--\w{1,20}\s)?(?:http-basic\.\S{1,200}\s\S{1,100}|(?:pypi-token|[a-z]{1,20}-(?:oauth|token)|bearer)\.\S{1,200})\s`,
  ],
  ['cargo ngrok nuget snyk vault wandb', String.raw`\s(?:login|auth|authtoken|config set api=|setapikey)\s?`],
  ['gh llm', String.raw`\s(?:secret|keys|variable)\sset\s\S{1,100}\s(?:-b|--body|--value)[ =]?`],
]

export const COMMAND_SECRETS: CommandPattern[] = [
  ...NAMED,
  ...UNNAMED.map(([programs, before]) => ({
    keywords: programs.split(' '),
    pattern: new RegExp(String.raw`(?<![\w./-])(?:${programs.replaceAll(' ', '|')})(?=\s)[^\n;|&]{0,200}?${before}${VALUE}`, 'g'),
  })),
  // Piped in from another program, or passed by the shell.
  {
    keywords: ['echo', 'printf'],
    pattern: new RegExp(
      String.raw`\b(?:echo|printf) (?:-n )?${QUOTE}([^\s"'|\\]{6,200})(?=${QUOTE}\s?\|\s?(?:sudo -S|chpasswd|[^\n;|&]{0,200}-(?:stdin|with-token)))`,
      'g',
    ),
  },
  { keywords: ['<<<'], pattern: new RegExp(String.raw`(?:login|secret-tool|stdin|sudo|token)[^\n;|&]{0,200}?<<<\s?${VALUE}`, 'g') },
  // The address that a video is streamed to.
  { keywords: ['rtmp'], pattern: /\brtmps?:\/\/[^\s"'/]{1,200}\/[^\s"']{0,200}?([\w-]{16,200})(?![\w/-])/g },
]
