/*
 * Reads source files as text, without running them, and fails where they break a rule of wording
 * or formatting. The first test parses each chosen file, walks its syntax tree for strings,
 * template pieces and JSX text, and checks these for typewriter marks. The second searches the
 * client's plain lines for calls that leave the locale to the system. Both compare their finds
 * with an empty list, so a failure shows every place at once.
 */
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { parseAst } from 'vite'
import { expect, test } from 'vitest'

const ROOT = path.resolve(import.meta.dirname, '../..')
/** Files with text that the person reads. Text for models, logs and terminals uses typewriter quotes. */
const FILES = [
  'src/{client,shared}/**/*.{ts,tsx}',
  'main/app/{quit,menus}/**/*.ts',
  'main/app/launch/translation-warning.ts',
  'main/app/workspaces/{opening/launch-verdict,registry/listing}.ts',
  'main/{files/actions,files/finder-placing,notices,providers/configurations}/**/*.ts',
  'packages/workspace/src/lib/{transcript,chat-list}/**/*.ts',
]
const ASIDE = /\.(?:test|bench|scenes|fixture)\.|\/debug\//
const FOR_MODELS = /\/(?:settings\/(?:search\/meaning|memory\/import-prompts)|browser\/page-after)\.ts$/

/**
 * An apostrophe counts before a letter or at the very end, as in `don't` and `files'`. Three dots
 * count unless a letter follows: `Loading...` is caught, `a...b` is not.
 */
const TYPED = [/\p{L}'(?:\p{L}|$)/u, /\p{L}\.\.\.(?!\p{L})/u]
/** Errors and the log are for developers. */
const isForDevelopers = (node: Node) => /^new \w*Error\b|^(?:\w*[lL]og(?:ger)?|console)\.\w+\(/.test(node.source)

type Node = { kind: string; source: string; value: unknown }

/** Every text in a file that may appear on screen, with the line in which it begins. */
function textsIn(file: string): { at: string; text: string }[] {
  const code = readFileSync(path.join(ROOT, file), 'utf8')
  const found: { at: string; text: string }[] = []
  const visit = (value: unknown) => {
    if (Array.isArray(value)) return value.forEach(visit)
    if (typeof value !== 'object' || value === null) return undefined
    const { end = 0, start = 0, type = '', value: held } = value as { end?: number; start?: number; type?: string; value?: unknown }
    const node: Node = { kind: type, source: code.slice(start, end), value: held }
    // Ends the walk here, so texts nested anywhere in an error or a log call are passed over too.
    if (isForDevelopers(node)) return undefined
    const text = type === 'TemplateElement' ? (held as { cooked: string }).cooked : /^(?:Literal|JSXText)$/.test(type) ? held : undefined
    if (typeof text === 'string') found.push({ at: `${file}:${code.slice(0, start).split('\n').length}`, text: text.trim() })
    return Object.values(value).forEach(visit)
  }
  visit(parseAst(code, { lang: file.endsWith('x') ? 'tsx' : 'ts' }).body)
  return found
}

test('text that a person reads has curly apostrophes and real ellipses', () => {
  const files = FILES.flatMap((pattern) => globSync(pattern, { cwd: ROOT })).filter((file) => !ASIDE.test(file) && !FOR_MODELS.test(file))
  const typed = files.flatMap(textsIn).filter(({ text }) => TYPED.some((mark) => mark.test(text)))
  expect(typed.map(({ at, text }) => `${at} ${text}`)).toEqual([])
})

/** These follow the system's language, and would put its words and digits into English sentences. */
const OF_THE_SYSTEM =
  /\.toLocale(?:Date|Time)?String\((?!displayLocale)|\bIntl\.(?:DateTimeFormat|DisplayNames|NumberFormat)\((?:undefined\b|\))/

// Goes line by line: `toLocaleString(displayLocale)` passes only with the argument right behind
// its bracket, while `toLocaleString()` and `Intl.NumberFormat(undefined)` are reported.
test('dates, numbers and names of languages are written in English, with the customs of the person’s region', () => {
  const lines = globSync('src/client/**/*.{ts,tsx}', { cwd: ROOT })
    .filter((file) => !ASIDE.test(file))
    .flatMap((file) =>
      readFileSync(path.join(ROOT, file), 'utf8')
        .split('\n')
        .map((line, index) => ({ at: `${file}:${index + 1}`, line })),
    )
  expect(lines.filter(({ line }) => OF_THE_SYSTEM.test(line))).toEqual([])
})
