export type AppCheck = { name: string; status: 'pass' | 'fail' | 'skip'; detail: string }
export type AppTestReport = { slug: string; checks: AppCheck[]; passed: boolean }

export const appTestReport = (slug: string, checks: AppCheck[]): AppTestReport => ({
  slug,
  checks,
  passed: checks.every(({ status }) => status !== 'fail'),
})

/** The report as the agent reads it. */
export function formatAppTestReport({ checks, passed, slug }: AppTestReport): string {
  const head = passed
    ? `App "${slug}" passed every check and is connected.`
    : `App "${slug}" failed. Fix what failed and run \`tesselwick app test ${slug}\` again.`
  return [head, '', ...checks.map(({ detail, name, status }) => `${status.toUpperCase()} ${name}: ${detail}`)].join('\n')
}
