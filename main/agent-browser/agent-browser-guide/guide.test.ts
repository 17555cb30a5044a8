import { expect, onTestFinished, test, vi } from 'vitest'
import { installEveryAbility } from '../../agent-tools/capabilities/abilities.fixture.ts'
import type { ChatTabs } from '../chat-tabs/contracts.ts'
import { BROWSER_SCRIPT_CAPABILITY } from '../command/from-a-script.ts'
import { adblock } from './adblock.ts'
import { skills } from './skills.ts'

const run = (words: string) => skills(words.split(' ').filter(Boolean))
const heading = (text: string) => /^#+ .*/m.exec(text)?.[0]

test('the guide starts with what is different in the app, and includes references on request', async () => {
  expect((await run('')).stdout).toMatch(/^core {2}The guide [^\n]*\n$/)
  expect(await run('list extra')).toEqual(await run(''))

  const { stdout: guide } = await run('get core')
  expect(guide).toMatch(/^# agent-browser in Tesselwick\n[^]*\n\n## From a script\n[^]*\n\n---\n\n# agent-browser core\n/)
  expect(guide).toContain(BROWSER_SCRIPT_CAPABILITY)
  const { stdout: full } = await run('get --full core')
  expect(full.startsWith(guide)).toBe(true)
  const paths = Array.from(full.matchAll(/^---\n\n<!-- (.*) -->\n\n/gm), ([, path]) => path)
  expect(paths.slice(0, 3)).toEqual(['references/tesselwick.md', 'references/authentication.md', 'references/commands.md'])

  vi.stubEnv('TESSELWICK_SCRIPT_CHANNEL', '0')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect((await run('get core')).stdout).not.toContain('From a script')
})

test('references can be named by path, file or word, and appear once', async () => {
  const { stdout: commands } = await run('get core --ref ./commands.md --ref commands --ref=references/commands.md')
  expect(heading(commands)).toBe('# Command Reference')
  expect(commands.startsWith('#')).toBe(true)
  const { stdout: both } = await run('get core --ref commands --ref tesselwick')
  expect(both.match(/^--- .* ---$/gm)).toEqual(['--- references/commands.md ---', '--- references/tesselwick.md ---'])
  expect(both).not.toContain("## A web app's guide") // There are no such guides yet.
  onTestFinished(installEveryAbility())
  expect((await run('get core --ref tesselwick')).stdout).toContain("## A web app's guide")
})

test.each([
  ['get core --ref missing', /^agent-browser: Reference not found: missing\. Available here: references\/tesselwick\.md, .*\.sh\.\n$/],
  ['get core --ref', /^agent-browser: --ref needs a value\. Usage: .*\n$/],
  ['get core --full --ref commands', /^agent-browser: --ref cannot be combined with --full\. /],
  ['get other', /only `skills get core`/],
  ['get core extra', /only `skills get core`/],
  ['get', /only `skills get core`/],
])('`skills %s` explains the mistake', async (words, stderr) => {
  expect(await run(words)).toEqual({ exitCode: 1, stdout: '', stderr: expect.stringMatching(stderr) })
})

test('an agent can turn blocking off in its chat’s tabs, but not in the person’s settings', async () => {
  const asked: unknown[] = []
  const state = { task: true, workspace: true }
  const block = (mode?: string, tabs: object[] | undefined = [{ targetId: 'a' }]) =>
    adblock(
      {
        browser: () => ({
          async contentBlocking(targets, on) {
            asked.push([targets, on])
            state.task = on ?? state.task
            return state
          },
        }),
        tabs: { chatPageTabs: async () => tabs as Awaited<ReturnType<ChatTabs['chatPageTabs']>> },
      },
      'chat',
      mode,
    )
  expect((await block()).stdout).toBe("Ad blocking is on in this chat's tabs.\n")
  expect((await block('off')).stdout).toMatch(/^Ad blocking is off in this chat's tabs, until [^\n]*\nReload the page [^\n]*\n$/)
  state.workspace = false
  expect((await block('off')).stdout).toBe('Ad blocking is off: the user turned it off for every page.\n')
  expect(asked).toEqual([undefined, false, false].map((on) => [['a'], on]))
  expect(await block('maybe')).toMatchObject({ exitCode: 1, stderr: 'agent-browser: usage: agent-browser adblock [on|off]\n' })
  expect(await block('off', [])).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('Open the page first.') })
  expect(asked).toHaveLength(3)
})
