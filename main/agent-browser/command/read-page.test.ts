import { expect, test } from 'vitest'
import type { ProgramResult } from '../services.ts'
import { createPageReader } from './read-page.ts'

/** A page where each program run ends as given, by its first word. */
function pageThat(answers: Record<string, ProgramResult>, news: string[] = []) {
  const runs: string[] = []
  const read = createPageReader(
    async ([word]) => {
      runs.push(word)
      return answers[word] ?? { exitCode: 0, stdout: `${word} output`, stderr: '' }
    },
    {
      activeTab: (json) => ({ title: json }),
      liveRegionsArgs: (settleMs) => ['eval', String(settleMs)],
      liveRegionText: (stdout) => (stdout ? { said: stdout } : {}),
    },
    () => news.splice(0),
  )
  return { read, runs }
}
const failed = { exitCode: 1, stdout: 'half', stderr: '' }
const asked = { signal: new AbortController().signal, messages: { settleMs: 0, since: 0 } }

test('after a change, as much of the page is read as possible', async () => {
  const whole = pageThat({ wait: failed })
  expect(await whole.read({ ...asked, snapshot: true })).toEqual({ said: 'eval output', snapshot: 'snapshot output', title: 'tab output' })
  expect(whole.runs.slice(0, 2)).toEqual(['wait', 'snapshot'])

  const messages = pageThat({}, ['An alert'])
  expect(await messages.read({ ...asked, snapshot: false })).toEqual({ said: 'eval output\nAn alert', snapshot: '' })
  expect(messages.runs).toEqual(['eval'])

  expect(await pageThat({ eval: failed, tab: failed }).read({ ...asked, snapshot: true })).toEqual({ snapshot: 'snapshot output' })
  expect(await pageThat({ snapshot: failed }).read({ ...asked, snapshot: true })).toBeUndefined()
  const withNews = pageThat({ snapshot: failed }, ['An alert'])
  expect(await withNews.read({ ...asked, snapshot: true })).toEqual({ said: 'An alert', snapshot: '' })
})
