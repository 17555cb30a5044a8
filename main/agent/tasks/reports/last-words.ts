import { endsFence, fenceMarksOf } from '@tesselwick/shared/code-fences.ts'
import { AGENT_NEEDS_LANGUAGE } from '../../notes/texts/tasks.ts'

// A task's last message is its report. The report names what the task still needs in a code fence.

/** Returns the lines in a report's needs fences. */
export function needsNamedIn(report: string): string[] {
  return linesOf(report).flatMap(({ line, part }) => (part === 'need' && line.trim() ? [line.trim().replace(/^[-*]\s+/, '')] : []))
}

/** Returns the report without its needs fences, whose contents are told separately. */
export function withoutNeedsFences(report: string): string {
  return linesOf(report)
    .flatMap(({ line, part }) => (part === 'text' ? [line] : []))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Returns each line with the part of the report that it belongs to. Callers ignore the lines that open and close a fence. */
function linesOf(report: string): { line: string; part: 'fence' | 'need' | 'text' }[] {
  let open: { marks: string; isNeeds: boolean } | undefined
  return report.split('\n').map((line) => {
    if (open) {
      const { isNeeds, marks } = open
      const ends = endsFence(line, marks)
      if (ends) open = undefined
      return { line, part: !isNeeds ? 'text' : ends ? 'fence' : 'need' }
    }
    const marks = fenceMarksOf(line)
    if (!marks) return { line, part: 'text' }
    const info = line.slice(line.indexOf(marks) + marks.length).trim()
    open = { marks, isNeeds: info.toLowerCase() === AGENT_NEEDS_LANGUAGE }
    return { line, part: open.isNeeds ? 'fence' : 'text' }
  })
}
