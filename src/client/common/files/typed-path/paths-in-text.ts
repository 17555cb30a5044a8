import { typedPathOf, type TypedPath } from './typed-path.ts'

/** A path in a line of text. `from` and `to` enclose the path itself, without any quotes around it. */
export type FoundPath = { from: number; to: number; quoted: boolean; path: TypedPath }
type Step = FoundPath & { end: number }

/** The closing quote for each opening one. */
const QUOTES: Readonly<Partial<Record<string, string>>> = { '"': '"', "'": "'", '`': '`', '“': '”' }
const OPENS_PATH = /[\s([{<=,]/
/** Characters that belong to the sentence and not to the path before them. */
const TRAILING = /[.,;:!?'"”’»>\]}…]$/
/** Longer paths can't be opened. The limit also keeps a long line from taking too much time. */
const MAX_PATH_LENGTH = 1024

/** Returns the paths on this computer that a line contains, in order. */
export function findPaths(line: string, platform: string): FoundPath[] {
  const whole = wholeLinePath(line, platform)
  if (whole) return [whole]
  const found: FoundPath[] = []
  for (let index = 0; index < line.length;) {
    const step = pathAt(line, index, platform)
    if (step) {
      const { end, ...path } = step
      found.push(path)
      index = end
    } else index++
  }
  return found
}

type PathSegment = { type: 'text'; text: string } | { type: 'path'; text: string; path: TypedPath }

/** Splits a line into paths and the text between them. Neither contains the quotes around quoted paths. */
export function splitPaths(line: string, platform: string): PathSegment[] {
  const segments: PathSegment[] = []
  let done = 0
  const text = (to: number) => {
    if (to > done) segments.push({ type: 'text', text: line.slice(done, to) })
  }
  for (const { from, path, quoted, to } of findPaths(line, platform)) {
    text(from - Number(quoted))
    segments.push({ type: 'path', text: line.slice(from, to), path })
    done = to + Number(quoted)
  }
  text(line.length)
  return segments
}

/** Returns the path in a pasted text, if it needs quotes to stay whole when more text follows. */
export function pathToQuote(text: string, platform: string): TypedPath | undefined {
  if (!/\s/.test(text) || /[\r\n]/.test(text)) return undefined
  const [quoted, ...others] = findPaths(`"${text}"`, platform)
  if (!quoted?.quoted || others.length || quoted.to !== text.length + 1) return undefined
  const bare = findPaths(`${text} x`, platform).at(0)
  return bare?.from === 0 && bare.to === text.length ? undefined : quoted.path
}

/** Returns a path if the text can hardly mean anything else. */
function strongPath(words: string, platform: string): TypedPath | undefined {
  if (words === '' || words.length > MAX_PATH_LENGTH || words.trim() !== words) return undefined
  // "/report write it to a/b.md" begins with the name of a skill. Top-level folders have no spaces in their names.
  if (/^\/[^/]*\s/.test(words)) return undefined
  const path = typedPathOf(words, platform)
  if (!path || /^file:/i.test(words)) return path
  if (words.startsWith('~')) return /^~[\\/]./.test(words) ? path : undefined
  if (!path.alsoSearch) return path.shown === '/' ? undefined : path
  return /^\/[^/]+\/./.test(path.shown) && typedFileName(path) !== undefined ? path : undefined
}

/** Returns the name of the file to which a path leads, judging only by its text. Undefined for a folder. */
export function typedFileName({ written }: Pick<TypedPath, 'written'>): string | undefined {
  const name = /[^\\/]*$/.exec(written)![0]
  return /[^.\s]\.(?=\d*[a-z])[a-z\d]{1,12}$/i.test(name) ? name : undefined
}

/** Whether to show a path as a folder. This doesn't check the disk: any path without a file extension counts as one. */
export const readsAsFolder = (written: string): boolean => typedFileName({ written }) === undefined

function wholeLinePath(line: string, platform: string): FoundPath | undefined {
  const words = line.trim()
  if (!/\s/.test(words) || words[0] in QUOTES) return undefined
  const path = strongPath(words, platform)
  const last = /\S+$/.exec(words)![0]
  if (!path || (typedFileName(path) === undefined && !separators(platform).test(last))) return undefined
  const from = line.indexOf(words)
  return { from, to: from + words.length, quoted: false, path }
}

function pathAt(line: string, index: number, platform: string): Step | undefined {
  const isOpened = index === 0 || OPENS_PATH.test(line[index - 1])
  if (!isOpened || !/\S/.test(line[index] ?? ' ')) return undefined
  const closing = QUOTES[line[index]]
  if (closing) {
    const to = line.indexOf(closing, index + 1)
    const path = to < 0 ? undefined : strongPath(line.slice(index + 1, to), platform)
    return path && { from: index + 1, to, quoted: true, path, end: to + 1 }
  }
  let to = trimTrailing(line, index, wordEnd(line, index))
  let path = strongPath(line.slice(index, to), platform)
  while (path && line[to] === ' ' && /\S/.test(line[to + 1] ?? ' ')) {
    const next = trimTrailing(line, to + 1, wordEnd(line, to + 1))
    const word = line.slice(to + 1, next)
    const joined = word === '' ? undefined : strongPath(line.slice(index, next), platform)
    const completesFile = joined && typedFileName(path) === undefined && typedFileName(joined) !== undefined
    if (!joined || !(separators(platform).test(word.slice(1)) || completesFile)) break
    path = joined
    to = next
  }
  return path && { from: index, to, quoted: false, path, end: to }
}

const separators = (platform: string) => (platform === 'win32' ? /[\\/]/ : /\//)

function wordEnd(line: string, from: number): number {
  const length = line.slice(from, from + MAX_PATH_LENGTH + 1).search(/\s/)
  return length < 0 ? Math.min(line.length, from + MAX_PATH_LENGTH + 1) : from + length
}

function trimTrailing(line: string, from: number, to: number): number {
  let end = to
  for (; end > from; end--) {
    const word = line.slice(from, end)
    // A closing parenthesis belongs to the name if the name also contains the opening one.
    const isClosing = word.endsWith(')') && word.split(')').length > word.split('(').length
    if (!isClosing && !TRAILING.test(word)) break
  }
  return end
}
