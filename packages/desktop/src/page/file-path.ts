import { link } from './live-link.ts'

const shown = new Map<number, File>()
Object.assign(link, { files: shown })
let last = 0

/** Returns the path of a file that the person dropped, pasted or chose, or undefined for a file that the page created. */
export async function pathOfFile(file: File): Promise<string | undefined> {
  const index = ++last
  shown.set(index, file)
  try {
    const answer = await fetch(`${link.base}/file-path/${link.window}/${index}`)
    return answer.ok ? (((await answer.json()) as string | null) ?? undefined) : undefined
  } finally {
    shown.delete(index)
  }
}
