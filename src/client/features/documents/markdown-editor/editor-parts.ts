import { gapCursorPlugin } from '@milkdown/kit/plugin/cursor'
import { blocksPart } from './blocks/blocks-part.tsx'
import { codeAndHtml } from './code-and-html/code-and-html.ts'
import type { EditorPart } from './editor-part.ts'
import { insertions } from './insertions/insertions.ts'
import { readTildes, textSyntax } from './sync/text-syntax.ts'

/** The caret between blocks that can't contain it. */
const plainBlocks: EditorPart = { add: ({ editor }) => void editor.use(gapCursorPlugin) }

const words: EditorPart = { add: ({ editor }) => void editor.config(readTildes).use(textSyntax) }

/** Everything in the live editor besides its text and the file behind it. */
export const EDITOR_PARTS: readonly EditorPart[] = [plainBlocks, codeAndHtml, insertions, blocksPart, words]
