import { endsFence, fenceMarksOf } from '@tesselwick/shared/code-fences.ts'
import { AGENT_NEEDS_LANGUAGE } from '../../notes/texts/tasks.ts'

// A task's last message is its report. What it cannot go on without stands there in a fence of its own.

/** What a report names in its needs fences, one a line. */
export function needsNamedIn(report: string): string[] {
  return linesOf(report).flatMap(({ line, part }) => (part === 'need' && line.trim() ? [line.trim().replace(/^[-*]\s+/, '')] : []))
}

/** The report without them: what they say is told apart. */
export function withoutNeedsFences(report: string): string {
  return linesOf(report)
    .flatMap(({ line, part }) => (part === 'text' ? [line] : []))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Each line with where it stands: the fences' own lines are of no use to anybody. */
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
