import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey, TextSelection, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import { Decoration, type DecorationSet } from '@milkdown/kit/prose/view'
import { findPaths, typedFileName, type FoundPath } from '../../../../common/files/typed-path/paths-in-text.ts'
import { fileTint } from '../attachments/file-tint.ts'
import { followLineMarks, lineMarks } from '../../../../kit/tools/line-marks.ts'

const PATH_CLASS_NAME = 'prompt-path'
const PATH_QUOTE_CLASS_NAME = 'prompt-path-quote'
const PATH_ICON_CLASS_NAME = 'prompt-path-icon'
/** Stands for a chip in a line's text. Paths never contain this character. */
const TOKEN_STAND_IN = '\uFFFC'

export const textWithStandIns = (paragraph: Node) => paragraph.textBetween(0, paragraph.content.size, undefined, () => TOKEN_STAND_IN)

const pathsKey = new PluginKey<DecorationSet>('prompt-paths')

/** Highlights the paths of this computer that the text names. */
export const promptPathsPlugin = (platform: string): Plugin<DecorationSet> =>
  new Plugin<DecorationSet>({
    key: pathsKey,
    state: {
      init: (_, { doc }) => pathDecorations(doc, platform),
      apply: (transaction, marks) => followLineMarks(marks, transaction, pathMarks(platform)),
    },
    props: {
      decorations: (state) => pathsKey.getState(state),
      handleClick(view) {
        const transaction = caretOutsidePathQuote(view.state, platform)
        if (transaction) view.dispatch(transaction)
        return false
      },
    },
  })

const found = new WeakMap<Node, FoundPath[]>()
/** Cached per line. */
function pathsOf(paragraph: Node, platform: string): FoundPath[] {
  const known = found.get(paragraph) ?? findPaths(textWithStandIns(paragraph), platform)
  found.set(paragraph, known)
  return known
}

const pathDecorations = (doc: Node, platform: string): DecorationSet => lineMarks(doc, pathMarks(platform))

const pathMarks = (platform: string) => (line: Node, start: number) =>
  pathsOf(line, platform).flatMap(({ from, path, quoted, to }) => {
    const fileName = typedFileName(path)
    const icon = { key: `path-icon:${fileName ?? '/'}`, side: -1, ignoreSelection: true }
    const quote = (at: number, which: 'opening' | 'closing') =>
      Decoration.inline(start + at, start + at + 1, { class: PATH_QUOTE_CLASS_NAME, 'data-path-quote': which }, { key: which })
    return [
      ...(quoted ? [quote(from - 1, 'opening'), quote(to, 'closing')] : []),
      Decoration.widget(start + from, () => glyphOf(fileName), icon),
      Decoration.inline(start + from, start + to, { class: PATH_CLASS_NAME, 'data-path': '' }),
    ]
  })

/** Moves a caret from just inside a path's quotes to the outside, so that the next text goes after the path. */
function caretOutsidePathQuote({ doc, selection, tr }: EditorState, platform: string): Transaction | undefined {
  const { $head, empty } = selection
  const paths = empty ? pathsOf($head.parent, platform).filter(({ quoted }) => quoted) : []
  const step = paths.some(({ from }) => from === $head.parentOffset) ? -1 : paths.some(({ to }) => to === $head.parentOffset) ? 1 : 0
  return step === 0 ? undefined : tr.setSelection(TextSelection.create(doc, $head.pos + step))
}

/** The icon before a path: the one of the file's type, or a folder if there is no file name. */
function glyphOf(fileName: string | undefined): HTMLElement {
  const icon = document.createElement('span')
  icon.className = PATH_ICON_CLASS_NAME
  icon.ariaHidden = 'true'
  if (fileName === undefined) icon.dataset.folder = ''
  else icon.style.color = fileTint(fileName)
  return icon
}
