/**
 * Splits shell code into its simple commands, each as a list of words without quotes. Leaves out comments and the contents of
 * here-documents. This only finds out what the code is about, for a card; it never runs anything. Takes linear time for any input.
 */
export function simpleCommandsIn(line: string): string[][] {
  const commands: string[][] = []
  let words: string[] = []
  let word: string | undefined
  let awaitsDelimiter: 'plain' | 'indented' | undefined
  let bodies: { delimiter: string; indented: boolean }[] = []

  const endWord = () => {
    if (word === undefined) return
    if (awaitsDelimiter) bodies.push({ delimiter: word, indented: awaitsDelimiter === 'indented' })
    else words.push(word)
    awaitsDelimiter = undefined
    word = undefined
  }
  const endCommand = () => {
    endWord()
    if (words.length) commands.push(words)
    words = []
  }

  for (let at = 0; at < line.length; at++) {
    PLAIN_RUN.lastIndex = at
    const run = PLAIN_RUN.exec(line)?.[0]
    if (run) {
      word = (word ?? '') + run
      at += run.length - 1
      continue
    }
    const character = line[at]
    if (character === "'" || character === '"') {
      const end = closingQuote(line, at)
      const quoted = line.slice(at + 1, end)
      word = (word ?? '') + (character === '"' ? quoted.replace(/\\([\\"$`])/g, '$1') : quoted)
      at = end
    } else if (character === '\\') {
      at++
      if (at < line.length && line[at] !== '\n') word = (word ?? '') + line[at]
    } else if (character === '#' && word === undefined) {
      const end = line.indexOf('\n', at)
      at = (end < 0 ? line.length : end) - 1
    } else if (character === '\n') {
      endCommand()
      for (const body of bodies) at = endOfBody(line, at, body)
      bodies = []
    } else if (line.startsWith('<<', at) && line[at + 2] !== '<') {
      endWord()
      awaitsDelimiter = line[at + 2] === '-' ? 'indented' : 'plain'
      at += awaitsDelimiter === 'indented' ? 2 : 1
    } else if (';&|()`'.includes(character)) endCommand()
    else if ('<>'.includes(character) || /\s/.test(character)) endWord()
    else word = (word ?? '') + character
  }
  endCommand()
  return commands
}

/** Characters that never have a special meaning. */
const PLAIN_RUN = /[^\s'"\\#;&|()`<>]+/y

function closingQuote(line: string, opening: number): number {
  const quote = line[opening]
  for (let at = opening + 1; at < line.length; at++) {
    if (line[at] === quote) return at
    if (quote === '"' && line[at] === '\\') at++
  }
  return line.length
}

/** The line break at the end of a here-document, given the one before its first line. */
function endOfBody(line: string, lineBreak: number, { delimiter, indented }: { delimiter: string; indented: boolean }): number {
  for (let start = lineBreak + 1; start < line.length;) {
    const found = line.indexOf('\n', start)
    const end = found < 0 ? line.length : found
    let from = start
    while (indented && line[from] === '\t') from++
    if (end - from === delimiter.length && line.startsWith(delimiter, from)) return end
    start = end + 1
  }
  return line.length
}
