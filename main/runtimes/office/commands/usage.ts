/** The documents that can be drawn. */
export const RENDERS = ['.doc', '.docx', '.odp', '.ods', '.odt', '.ppt', '.pptx', '.rtf', '.xls', '.xlsm', '.xlsx']
/**
 * Without the leading dot, unlike `RENDERS`: these are the words that follow `--to`.
 */
export const CONVERTS_TO = ['csv', 'docx', 'html', 'odp', 'ods', 'odt', 'pdf', 'pptx', 'rtf', 'txt', 'xlsx']
/** The most pages to draw at a time. */
export const MAX_PAGES = 20

export const OFFICE_USAGE = `Usage:
  office render <file> [--pages n|n-m|none] [--out <folder>]
      Makes a PDF of a document and an image of each page (the first ${MAX_PAGES}), to look at what you made.
      They go to a temporary folder unless you name another one.
  office convert <file> --to <format> [--out <folder>]
      Formats: ${CONVERTS_TO.join(' ')}. A workbook becomes one CSV file per sheet.
  office recalc <workbook> [--check]
      Computes every formula of an .xlsx or .xlsm file, writes the values into it and lists the errors.
      Run it last on each workbook that a program wrote: libraries save formulas without their results.
      With --check the file stays as it is.
`

/** Thrown if the agent used the command incorrectly. The answer then shows the usage. */
export class UsageError extends Error {}

type Declared<Value extends string, Flag extends string> = { values?: readonly Value[]; flags?: readonly Flag[] }

/** Parses the words after a subcommand: its file and its options. */
export function parseArgs<Value extends string = never, Flag extends string = never>(
  words: readonly string[],
  { flags = [], values = [] }: Declared<Value, Flag>,
): { operand?: string; values: Partial<Record<Value, string>>; flags: ReadonlySet<Flag> } {
  // `rest` is a copy, because the loop takes words off its front and `words` belongs to the
  // caller.
  const positionals: string[] = []
  const given: Partial<Record<Value, string>> = {}
  const set = new Set<Flag>()
  const rest = [...words]
  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    if (!word.startsWith('--')) {
      positionals.push(word)
      continue
    }
    // `--pages=2-5` splits at index 7 into the name `--pages` and the value `2-5`; `--pages 2-5`
    // has no `=`, so the value is the next word.
    const split = word.indexOf('=')
    const name = split < 0 ? word : word.slice(0, split)
    const option = values.find((each) => each === name)
    // A flag is compared as the whole word, so `--check=1` is an unknown option.
    const flag = flags.find((each) => each === word)
    if (option) {
      // The next word is taken whatever it looks like, even if it starts with `--`. Only the end
      // of the words counts as a missing value; `--out=` gives an empty string.
      const value = split < 0 ? rest.shift() : word.slice(split + 1)
      if (value === undefined) throw new UsageError(`${name} needs a value`)
      // If an option is repeated, the last value wins.
      given[option] = value
    } else if (flag) set.add(flag)
    else throw new UsageError(`unknown option ${word}`)
  }
  const [operand] = positionals
  // The `operand` key is left out, not set to undefined, if no file was named.
  return { ...(operand !== undefined && { operand }), values: given, flags: set }
}
