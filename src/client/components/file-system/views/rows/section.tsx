import type { ReactNode } from 'react'

/** Lines of one group, which stand together for a screen reader; their element takes no part in the layout. */
export const Section = ({ children, label }: { children: ReactNode; label: string | undefined }) => (
  <div aria-label={label} className="contents" role={label === undefined ? 'presentation' : 'group'}>
    {children}
  </div>
)

/** Lines that follow each other in one group. */
export function sectionsOf<Line>(
  lines: readonly Line[],
  groupOf: (line: Line) => string | undefined,
): readonly { label: string | undefined; lines: readonly Line[] }[] {
  const sections: { label: string | undefined; lines: Line[] }[] = []
  for (const line of lines) {
    const label = groupOf(line)
    const last = sections.at(-1)
    if (last && last.label === label) last.lines.push(line)
    else sections.push({ label, lines: [line] })
  }
  return sections
}
