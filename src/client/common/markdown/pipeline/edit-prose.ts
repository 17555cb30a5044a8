import { endsFence, fenceMarksOf } from '@tesselwick/shared/code-fences.ts'

/** Changes a Markdown text outside of its fenced code. Code spans are still in what `edit` gets. */
export function editProse(markdown: string, edit: (prose: string) => string): string {
  const done: string[] = []
  let prose: string[] = []
  let fence: string | undefined
  const endProse = () => {
    if (prose.length) done.push(edit(prose.join('\n')))
    prose = []
  }
  for (const line of markdown.split('\n')) {
    const isWithin = fence !== undefined
    if (fence === undefined) fence = fenceMarksOf(line)
    else if (endsFence(line, fence)) fence = undefined
    if (!isWithin && fence === undefined) prose.push(line)
    else {
      endProse()
      done.push(line)
    }
  }
  endProse()
  return done.join('\n')
}
