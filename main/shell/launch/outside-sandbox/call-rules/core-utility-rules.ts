/**
 * How an option takes a value. `joined` means only after "=". `maybeNext` means that the value is optional, and that the program might take
 * the next argument for it.
 */
export type CoreOption = { id: string; short?: string; long: readonly string[]; takes: 'nothing' | 'value' | 'joined' | 'maybeNext' }

/** What the arguments that aren't options stand for. */
type Positionals = 'values' | 'formats' | 'none' | 'files' | 'patternThenFiles'

/** How to correct the call of a program that gets its file as input, so that the output is the same as if it had been given the name. */
export type Fixup = 'grepLabel' | 'sameOutput' | 'wcAppendName'

export type CoreUtilityRule = {
  options: readonly CoreOption[]
  /** Every option is accepted without a check. */
  anyOption?: true
  /** A first argument such as `-5` is a count. */
  leadingCount?: true
  positionals: Positionals
  /** The first of these with an option that was given decides what the arguments are. */
  switches?: readonly { ids: readonly string[]; positionals: Positionals }[]
  /** Absent if the program never gets a file outside the sandbox. */
  tierB?: Fixup
  /** With any of these options, the program gets no file. */
  notInB?: readonly string[]
  /** The program gets a file only with exactly one of these options. */
  oneOf?: readonly string[]
}

const option =
  (takes: CoreOption['takes']) =>
  (names: string): CoreOption[] =>
    names.split(' ').map((given) => {
      const [first = '', ...more] = given.split('|')
      const long = first.length === 1 ? more : [first, ...more]
      return { id: long[0] ?? first, long, takes, ...(first.length === 1 && { short: first }) }
    })

// Each option by its letter and its long names, which may include aliases.
const flags = option('nothing')
const values = option('value')
const mayHaveValue = option('maybeNext')

const VALUES: CoreUtilityRule = { options: [], anyOption: true, positionals: 'values' }
const takesNone = (options: readonly CoreOption[] = []): CoreUtilityRule => ({ options, positionals: 'none' })
const filter = (options: readonly CoreOption[], more: Partial<CoreUtilityRule> = {}): CoreUtilityRule => ({
  options,
  positionals: 'files',
  tierB: 'sameOutput',
  ...more,
})
const BASE_OPTIONS = [...flags('d|decode i|ignore-garbage'), ...values('w|wrap')]
/**
 * These programs get no file outside the sandbox. They print the name of their input, and with `--check` would open the files listed in it.
 */
const CHECKSUM: CoreUtilityRule = { options: flags('b|binary t|text tag z|zero'), positionals: 'files' }
const BASE_ENCODINGS = 'base16 base2lsbf base2msbf base32 base32hex base64 base64url z85'

/**
 * Which calls of the app's core utilities may leave the sandbox. The rules were checked against one reviewed build. They include no option
 * that names or writes a file, starts a program or walks through folders. They also leave out options whose value that build might read in
 * another way.
 */
export const UNSANDBOXED_RULES: ReadonlyMap<string, CoreUtilityRule> = new Map<string, CoreUtilityRule>([
  ['arch', takesNone()],
  ['base32', filter(BASE_OPTIONS)],
  ['base64', filter(BASE_OPTIONS)],
  ['basename', VALUES],
  ['basenc', filter([...BASE_OPTIONS, ...flags(BASE_ENCODINGS)], { oneOf: BASE_ENCODINGS.split(' ') })],
  ['cat', filter(flags('A|show-all b|number-nonblank e E|show-ends n|number s|squeeze-blank t T|show-tabs u v|show-nonprinting'))],
  [
    'cut',
    filter([
      ...flags('complement s|only-delimited z|zero-terminated'),
      ...values('b|bytes c|characters d|delimiter f|fields output-delimiter'),
    ]),
  ],
  [
    'date',
    {
      options: [...flags('R|rfc-email u|universal|utc'), ...mayHaveValue('I|iso-8601'), ...values('d|date rfc-3339')],
      positionals: 'formats',
    },
  ],
  ['dirname', VALUES],
  ['expand', filter([...flags('i|initial'), ...values('t|tabs')])],
  ['expr', VALUES],
  ['factor', VALUES],
  ['fold', filter([...flags('b|bytes s|spaces'), ...values('w|width')])],
  [
    'grep',
    {
      options: [
        ...flags('a|text b|byte-offset c|count E|extended-regexp F|fixed-strings G|basic-regexp h|no-filename H|with-filename'),
        ...flags('i|ignore-case l|files-with-matches L|files-without-match line-buffered n|line-number no-ignore-case no-messages'),
        ...flags('o|only-matching q|quiet|silent s v|invert-match w|word-regexp x|line-regexp z|null-data'),
        ...mayHaveValue('color|colour'),
        ...values('A|after-context B|before-context C|context e|regexp m|max-count'),
      ],
      positionals: 'patternThenFiles',
      switches: [{ ids: ['regexp'], positionals: 'files' }],
      tierB: 'grepLabel',
    },
  ],
  [
    'head',
    filter([...flags('q|quiet|silent v|verbose z|zero-terminated'), ...values('c|bytes n|lines')], {
      leadingCount: true,
      notInB: ['verbose'],
    }),
  ],
  ['md5sum', CHECKSUM],
  [
    'nl',
    filter([
      ...flags('p|no-renumber'),
      ...values('b|body-numbering d|section-delimiter f|footer-numbering h|header-numbering i|line-increment l|join-blank-lines'),
      ...values('n|number-format s|number-separator v|starting-line-number w|number-width'),
    ]),
  ],
  ['nproc', takesNone([...flags('all'), ...values('ignore')])],
  ['numfmt', VALUES],
  ['od', filter([...flags('a b c d o v|output-duplicates x'), ...values('A|address-radix j|skip-bytes N|read-bytes t|format')])],
  ['paste', filter([...flags('s|serial z|zero-terminated'), ...values('d|delimiters')])],
  ['seq', VALUES],
  ['sha1sum', CHECKSUM],
  ['sha256sum', CHECKSUM],
  ['sha512sum', CHECKSUM],
  [
    'shuf',
    filter([...flags('r|repeat z|zero-terminated'), ...values('i|input-range n|head-count')], {
      switches: [{ ids: ['input-range'], positionals: 'none' }],
    }),
  ],
  [
    'sort',
    filter([
      ...flags('b|ignore-leading-blanks C|check-silent d|dictionary-order f|ignore-case g|general-numeric-sort h|human-numeric-sort'),
      ...flags('i|ignore-nonprinting m|merge M|month-sort n|numeric-sort r|reverse R|random-sort s|stable u|unique V|version-sort'),
      ...flags('z|zero-terminated'),
      ...mayHaveValue('c|check'),
      ...values('k|key sort t|field-separator'),
    ]),
  ],
  ['tac', filter([...flags('b|before r|regex'), ...values('s|separator')])],
  ['tail', filter([...flags('q|quiet|silent v|verbose z|zero-terminated'), ...values('c|bytes n|lines')], { notInB: ['verbose'] })],
  ['tr', { options: flags('c|complement C d|delete s|squeeze-repeats t|truncate-set1'), positionals: 'values' }],
  ['tsort', filter([])],
  ['uname', takesNone(flags('a|all m|machine n|nodename o|operating-system r|kernel-release s|kernel-name v|kernel-version'))],
  ['unexpand', filter([...flags('a|all first-only'), ...values('t|tabs')])],
  [
    'uniq',
    filter([
      ...flags('c|count d|repeated i|ignore-case u|unique z|zero-terminated'),
      ...mayHaveValue('D|all-repeated group'),
      ...values('f|skip-fields s|skip-chars w|check-chars'),
    ]),
  ],
  ['wc', { options: flags('c|bytes l|lines L|max-line-length m|chars w|words'), positionals: 'files', tierB: 'wcAppendName' }],
  ['whoami', takesNone()],
])
