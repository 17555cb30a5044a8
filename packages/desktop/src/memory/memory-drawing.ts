import type { Drawing, DrawnDocument } from '../types/drawing.ts'
import { PICTURE } from './picture.ts'

/** A hidden drawing browser that draws nothing. */
export type MemoryDrawing = Drawing & {
  /** What was drawn, oldest first: documents, and saved pages as their text. */
  shown: (DrawnDocument | string)[]
  /** Sets the results of scripts. Without it, each returns undefined. */
  onRun(answer: (script: string) => unknown): void
}

export function createMemoryDrawing(): MemoryDrawing {
  const shown: MemoryDrawing['shown'] = []
  let answerRun: Parameters<MemoryDrawing['onRun']>[0] = () => undefined
  const show = (what: DrawnDocument | string) => shown.push(what) > 0
  return {
    shown,
    onRun(answer) {
      answerRun = answer
    },
    withWindow: (work) =>
      work({
        load: async (document) => show(document),
        loadSaved: async (page) => show(page),
        run: async (script) => answerRun(script),
        picture: async () => PICTURE,
        pdf: async () => Buffer.from('%PDF-1.7\n%%EOF\n'),
      }),
  }
}
