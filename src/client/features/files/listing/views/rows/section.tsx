import type { ReactNode } from 'react'

/** Groups lines for screen readers, without affecting the layout. */
export const Section = ({ children, label }: { children: ReactNode; label: string | undefined }) => (
  <div aria-label={label} className="contents" role={label === undefined ? 'presentation' : 'group'}>
    {children}
  </div>
)

/** Splits the lines into runs of the same group. */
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
