/**
 * Turns the result of one skill check into plain text: the name with its counts, a line of
 * measurements, then the findings with errors before warnings. Every line ends in a newline, so a
 * caller that joins reports with another newline gets a blank line between them.
 */
type SkillFinding = { level: 'error' | 'warning'; code: string; message: string }

export type SkillReport = {
  /** The name of the skill's folder. */
  name: string
  stats: { skillFileLines: number; skillFileTokens: number; descriptionChars: number; fileCount: number }
  findings: SkillFinding[]
}

export function formatReport({ findings, name, stats }: SkillReport): string {
  const { descriptionChars, fileCount, skillFileLines, skillFileTokens } = stats
  const measured = `  ${skillFileLines} lines, ~${skillFileTokens} tokens, ${descriptionChars}-character description, ${fileCount} file(s)`
  const [errors, warnings] = (['error', 'warning'] as const).map((level) => findings.filter((finding) => finding.level === level))
  // "ok" means no findings at all. A single warning already gives "0 error(s), 1 warning(s)".
  const outcome = findings.length ? `${errors.length} error(s), ${warnings.length} warning(s)` : 'ok'
  return [`${name}: ${outcome}`, measured, ...[...errors, ...warnings].map(formatFinding)].map((line) => `${line}\n`).join('')
}

const formatFinding = ({ code, level, message }: SkillFinding) => `  ${level} ${code}: ${message}`
