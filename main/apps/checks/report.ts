/** What is still to do keeps no app from being connected. */
export type AppCheck = { name: string; status: 'pass' | 'fail' | 'skip' | 'todo'; detail: string }
export type AppTestReport = {
  slug: string
  checks: AppCheck[]
  passed: boolean
  /** Why the test could tell nothing about the app, whose state therefore stays as it was. Worded for the person. */
  undecided?: string
}

export const appTestReport = (slug: string, checks: AppCheck[]): AppTestReport => ({
  slug,
  checks,
  passed: checks.every(({ status }) => status !== 'fail'),
})

/** The report as the agent reads it. */
export function formatAppTestReport({ checks, passed, slug, undecided }: AppTestReport): string {
  const again = `run \`tesselwick app test ${slug}\` again`
  const isReady = checks.every(({ status }) => status !== 'todo')
  const head = passed
    ? `App "${slug}" ${isReady ? 'passed every check and is connected' : 'is connected, but not ready for other chats yet: see what is still to do'}.`
    : undecided
      ? `App "${slug}" could not be tried, and stays as it was. Once what is in the way has changed, ${again}.`
      : `App "${slug}" failed. Fix what failed and ${again}.`
  return [head, '', ...checks.map(({ detail, name, status }) => `${status.toUpperCase()} ${name}: ${detail}`)].join('\n')
}
