import type { Ctx } from '@milkdown/kit/ctx'
import { remarkGFMPlugin } from '@milkdown/kit/preset/gfm'
import { $markSchema, $remark } from '@milkdown/kit/utils'
import { beyondGfm, GFM } from '@tesselwick/shared/markdown/syntax.ts'
import type { Literal } from 'mdast'
import type { Processor } from 'unified'
import { plainFormulas } from '../../../../common/markdown/pipeline/plain-formulas.ts'

declare module 'mdast' {
  interface PhrasingContentMap {
    escape: Escape
  }
  interface RootContentMap {
    escape: Escape
  }
}
/** Letters with a backslash each. */
interface Escape extends Literal {
  type: 'escape'
}

interface Compiler {
  stack: { type: string; children?: unknown[] }[]
}

/** Reads and writes a letter with a backslash as a node of its own. */
function escapes(this: Processor): void {
  const data = this.data() as { fromMarkdownExtensions?: object[]; toMarkdownExtensions?: object[] }
  const enter = {
    // The parser itself adds the letter, and takes the node off the stack.
    characterEscape(this: Compiler, { start }: { start: object }) {
      const node = { type: 'escape', value: '', position: { start: { ...start } } }
      this.stack.at(-1)?.children?.push(node)
      this.stack.push(node)
    },
  }
  const escape = ({ value }: Escape) => value.replace(/[^]/g, '\\$&')
  escape.peek = () => '\\'
  data.fromMarkdownExtensions = [...(data.fromMarkdownExtensions ?? []), { enter }]
  data.toMarkdownExtensions = [...(data.toMarkdownExtensions ?? []), { handlers: { escape } }]
}

/** Marks letters that have a backslash in the file, so that they keep it wherever they go. */
const escaped = $markSchema('escaped', () => ({
  inclusive: false,
  parseDOM: [{ tag: 'span[data-escaped]' }],
  toDOM: () => ['span', { 'data-escaped': '' }],
  parseMarkdown: {
    match: ({ type }) => type === 'escape',
    runner(state, { value }, type) {
      state.openMark(type)
      state.addText(String(value))
      state.closeMark(type)
    },
  },
  toMarkdown: {
    match: ({ type }) => type.name === 'escaped',
    runner(state, mark, { text }) {
      state.withMark(mark, 'escape', text)
      return true
    },
  },
}))

/** How words are read and written. It must be added last, so that the mark is inside all others. */
export const textSyntax = [
  $remark('beyondGfm', () => beyondGfm),
  $remark('plainFormulas', () => plainFormulas),
  $remark('escapes', () => escapes),
  escaped,
].flat()

/** Makes the editor read tildes as the viewer does. */
export const readTildes = (ctx: Ctx): void => ctx.set(remarkGFMPlugin.options.key, GFM)
