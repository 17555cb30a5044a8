import { codes, constants, types } from 'micromark-util-symbol'
import type { Plugin } from 'vite'
import { correctedLibraries } from './corrected-libraries.ts'
import { lateParts } from './late-parts.ts'

const packages = (names: string) => new RegExp(`node_modules[\\\\/](?:${names})[\\\\/]`)

/**
 * The libraries that every window starts with, in parts of about equal size. The browser keeps no compiled code for the app's origin and
 * reads each file on one thread, so a single file would take as long as all of these together.
 */
const LIBRARIES = [
  { name: 'react', test: packages('react|react-dom|scheduler|use-sync-external-store') },
  { name: 'controls', test: packages('@base-ui|@floating-ui') },
  { name: 'state', test: packages('@tanstack|@orpc|jotai|zod') },
  { name: 'editor', test: packages('prosemirror-[a-z-]+|@milkdown') },
  { name: 'markdown', test: packages('marked|remend|unified|yaml|(?:micromark|mdast|hast|unist|remark|rehype)[a-z-]*') },
  { name: 'libraries', test: /node_modules/ },
  // Includes its dependencies, since it asks for the chat while the rest of the window is still loading.
  { name: 'chat-ahead', test: /read-chat-ahead\.ts$/ },
  // Otherwise each module that the start shares with later parts would be a file of its own.
  { name: 'window', test: /[\\/](?:src|packages)[\\/]/ },
]

const late = lateParts()

/**
 * Icons that are only needed after the start. Otherwise each icon that two late parts share would be a request of its own, for a few
 * hundred bytes.
 */
const LATE_ICONS = { name: 'late-icons', test: /node_modules[\\/]lucide-react[\\/]/ }

const arrangement: Plugin = {
  name: 'quick-start',
  apply: 'build',
  config: () => ({
    build: {
      rolldownOptions: {
        // Late parts in the same file may import each other dynamically.
        checks: { ineffectiveDynamicImport: false },
        output: {
          codeSplitting: { groups: [...LIBRARIES.map((group) => ({ ...group, tags: ['$initial' as const] })), late.group, LATE_ICONS] },
          // A single character beyond ASCII doubles the memory that a file's text takes.
          minify: { compress: true, mangle: true, codegen: { asciiOnly: true } },
        },
      },
    },
  }),
  buildEnd() {
    late.arrange(this)
  },
  resolveId: {
    order: 'pre',
    filter: { id: /^(?:mdast-util-gfm|\.)/ },
    async handler(source, importer, options) {
      if (!importer || !READS_MARKDOWN.test(importer) || !/mdast-util-gfm/.test(source + importer)) return null
      const found = await this.resolve(source, importer.replace(READING, ''), { ...options, skipSelf: true })
      return found && { ...found, id: found.id + READING }
    },
  },
  transformIndexHtml: {
    order: 'post',
    handler: (html, { bundle }) =>
      arrangePage(html, (file) => {
        const sheet = bundle?.[file]
        if (sheet?.type !== 'asset') throw new Error(`The build has made no ${file}`)
        return Buffer.from(sheet.source).toString()
      }),
  },
}

/**
 * The start only reads Markdown, but the library's files also hold what writes it, which only an editor needs. With copies of their own for
 * reading, the rest isn't part of the start.
 */
const READING = '?reading'
const READS_MARKDOWN = /markdown[\\/]syntax\.ts$|\?reading$/

/** This library names the signs that it reads. The table of all names is larger than the library. */
const NAMES: Record<string, Record<string, unknown>> = { codes, constants, types }

const SCHEMAS = /zod[\\/]v4[\\/]classic[\\/]schemas\.js$/
const refuse = `() => () => { throw new Error('A window describes no schema') }`

const lighterLibraries: Plugin = {
  apply: 'build',
  ...correctedLibraries('lighter-libraries', [
    // Two libraries create errors as they load, and never throw them. For the stack of a single one, the browser reads its whole file a second time.
    {
      inside: /react-dom-client\.production\.js$/,
      words: /^[^]+$/,
      by: (code) => `const { stackTraceLimit } = Error; Error.stackTraceLimit = 0; ${code}\nError.stackTraceLimit = stackTraceLimit`,
    },
    // It only needs the stack's format, to recognise the engine.
    { inside: /prosemirror-model[\\/]dist[\\/]index\.js$/, words: /new Error\("\/"\)/, by: '{ stack: "Error\\n at /" }' },
    // The browser can copy values by itself.
    { inside: /@ungap[\\/]structured-clone[\\/]esm[\\/]index\.js$/, words: /^[^]+$/, by: 'export default structuredClone' },
    {
      inside: /micromark-extension-cjk-friendly[a-z-]*[\\/]dist[\\/]/,
      words: /\b(codes|constants|types)\.(\w+)/g,
      by: (_, table, name) => JSON.stringify(NAMES[table][name]),
    },
    // Every schema carries code that describes it to a model as JSON. Windows only validate with schemas.
    { inside: SCHEMAS, words: /^ *inst\._zod\.processJSONSchema = .*;$/gm, by: '' },
    {
      inside: SCHEMAS,
      words: /^import \{ createStandardJSONSchemaMethod, createToJSONSchemaMethod \} from .*$/m,
      by: () => `const createStandardJSONSchemaMethod = ${refuse}, createToJSONSchemaMethod = createStandardJSONSchemaMethod`,
    },
  ]),
}

/** Arranges the window's files and its page so that the frame is drawn soon, and the interface soon after it. */
export const quickStart = [arrangement, lighterLibraries]

/**
 * Puts the styles into the page, so that its first frame waits for no file. The scripts come after the frame, since fetching and reading
 * them slows the browser's drawing down. Each library runs as soon as it has loaded, without waiting for the last one.
 */
function arrangePage(html: string, readSheet: (file: string) => string): string {
  const script = /<script type="module"[^>]*><\/script>/g
  const page = html.replaceAll(
    /<link rel="modulepreload" crossorigin href=("[^"]*")>/g,
    '<script type="module" async crossorigin src=$1></script>',
  )
  return page
    .replaceAll(script, '')
    .replace('</body>', (end) => (page.match(script) ?? []).join('') + end)
    .replaceAll(/<link rel="stylesheet" crossorigin href="\/([^"]*)">/g, (_, file: string) => `<style>${readSheet(file)}</style>`)
}
