import type { EditorPart } from './editor-part.ts'
import { plainBlocks } from './plain-blocks.ts'

/** All that the live editor consists of besides its text and the file behind it. */
export const EDITOR_PARTS: readonly EditorPart[] = [plainBlocks]
