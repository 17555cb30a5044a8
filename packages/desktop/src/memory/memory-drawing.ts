import type { Drawing, DrawnDocument } from '../types/drawing.ts'
import { PICTURE } from './picture.ts'

/** Windows out of sight in which nothing is drawn. */
export type MemoryDrawing = Drawing & {
  /** What was shown, oldest first: documents, and saved pages as their text. */
  shown: (DrawnDocument | string)[]
  /** Answers the scripts that are run; without it, each comes to nothing. */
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
