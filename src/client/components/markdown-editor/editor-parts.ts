import { blocksPart } from './blocks/blocks-part.tsx'
import { codeAndHtml } from './code-and-html/code-and-html.ts'
import type { EditorPart } from './editor-part.ts'
import { insertions } from './insertions/insertions.ts'
import { plainBlocks } from './plain-blocks.ts'

/** All that the live editor consists of besides its text and the file behind it. */
export const EDITOR_PARTS: readonly EditorPart[] = [plainBlocks, codeAndHtml, insertions, blocksPart]
