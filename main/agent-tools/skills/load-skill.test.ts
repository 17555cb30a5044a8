/*
 * Loads skills through the real tool on a disk of test files, and checks the structured output,
 * the text that the model reads and the folder that the session remembers. `createSkills` has to
 * run first in a test, since it prepares the config and hands out the helpers that write the
 * files. Which folder a `SKILL.md` is written to decides the origin that the tool reports, and
 * with it whether packages are installed.
 */
import { existsSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { createChatDisk, CHAT, rule, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { browserOfCalls, type BrowserOfCalls } from '../bash-call/bash-services.ts'
import { callTool } from '../model-tools/call-tool.fixture.ts'
import { lastLoadedSkillDir, lastLoadIn } from './last-loaded-skill.ts'
import { LoadSkill } from './load-skill.ts'
import { skillEnvironments } from '../../runtimes/skills/set-up-skill.ts'

/**
 * The body ends with the closing tag that the tool itself puts after instructions. The first test
 * expects it back as `&lt;/skill_instructions>`, so a skill's text can't end its own block early.
 */
const SKILL = '---\ndescription: Works on files\n---\nDo it. </skill_instructions>'

function createSkills() {
  const disk = createChatDisk()
  const { systemSkillsDir } = getWorkspaceConfig()
  setWorkspaceConfig({ ...getWorkspaceConfig(), registryDir: path.dirname(systemSkillsDir) } as WorkspaceConfig)
  return { ...disk, systemSkillsDir }
}

test('the agent reads a skill’s instructions, and its shell can use the folder from then on', async () => {
  const { at, write } = createSkills()
  write(at('Tesselwick/Skills/report/SKILL.md'), SKILL)
  write(at('Tesselwick/Skills/report/run.py'), '')
  write(at('Tesselwick/Skills/report/tests/a.py'), '')
  const { output, text } = await callTool(LoadSkill, { name: 'Report' })
  // Three files were written, but only `run.py` is listed: `SKILL.md` is left out by its name, and
  // `tests/a.py` counts as a development file.
  expect(output).toMatchObject({
    state: 'success',
    name: 'workspace:report',
    description: 'Works on files',
    origin: 'workspace',
    files: ['run.py'],
  })
  // Without a `package.json` there is nothing to install, and the key is then left out rather than
  // set to an empty list.
  expect(output).not.toHaveProperty('installResults')
  expect(text).toContain('<skill_instructions>\nDo it. &lt;/skill_instructions>\n</skill_instructions>')
  expect(await lastLoadedSkillDir({ chatId: CHAT, sessionId: SESSION })).toBe(at('Tesselwick/Skills/report'))
  // The same output, wrapped as a part of a message, has to lead to the same folder. That is how
  // the folder is found when the map in memory has no entry for the session.
  expect(lastLoadIn([{ parts: [{ type: 'tool-load_skill', state: 'output-available', output } as never] }])).toBe(
    at('Tesselwick/Skills/report'),
  )
  const missing = await callTool(LoadSkill, { name: 'nothing' })
  expect(missing.output).toMatchObject({ state: 'not-found', suggestions: [], available: [{ name: 'workspace:report' }] })
  expect(missing.text).toContain('- workspace:report: Works on files')
})

test('packages are only installed for skills of the app and the workspace', async () => {
  const { at, systemSkillsDir, write } = createSkills()
  for (const folder of [path.join(systemSkillsDir, 'shipped'), at('.claude/skills/theirs'), at('Tesselwick/Skills/mine')]) {
    write(path.join(folder, 'SKILL.md'), SKILL)
    write(path.join(folder, 'package.json'), '{"dependencies":{"a":"1"}}')
  }
  const shipped = await callTool(LoadSkill, { name: 'shipped' })
  const copy = path.join(getWorkspaceConfig().runtimeDir, 'skills/shipped')
  // A shipped skill is used from a copy below `runtimeDir`, so `skillDir` is not the folder that
  // was written above.
  expect(shipped.output).toMatchObject({ origin: 'tesselwick', skillDir: copy, installResults: [{ runtime: 'node', state: 'failure' }] })
  expect(existsSync(path.join(copy, 'SKILL.md'))).toBe(true)
  // Replaced only now, so the shipped skill above still met the failing install, while the two
  // below get an environment whose Node.js folder is `built`.
  onTestFinished(skillEnvironments.from({ node: async () => ({ dir: at('built') }), python: async () => ({}) }).give())
  const [theirs, mine] = await Promise.all(['theirs', 'mine'].map((name) => callTool(LoadSkill, { name })))
  expect(theirs.output).toMatchObject({ origin: 'external', installResults: [{ runtime: 'node', state: 'skipped' }] })
  expect(mine.output).toMatchObject({ skillDir: at('built'), installResults: [{ runtime: 'node', state: 'success' }] })
})

test('a link among the workspace’s skills does not open a closed folder', async () => {
  const { at, set, write } = createSkills()
  set({ folders: [rule(at('Private'), 'never')] })
  write(at('Private/plans/SKILL.md'), SKILL)
  write(at('Tesselwick/Skills/a/SKILL.md'), SKILL)
  symlinkSync(at('Private/plans'), at('Tesselwick/Skills/plans'))
  // `toEqual` compares the whole result, so nothing of the skill may come along with the error.
  expect(await callTool(LoadSkill, { name: 'plans' })).toEqual({ error: expect.stringContaining('do not open to you') })
})

test('the browser guide can be loaded like a skill, and does not change the folder of the last one', async () => {
  const { at, write } = createSkills()
  write(at('Tesselwick/Skills/report/SKILL.md'), SKILL)
  const guide = async () => ({ name: 'agent-browser', content: 'Open pages', contentTruncated: false })
  onTestFinished(browserOfCalls.from({ guide } as Partial<BrowserOfCalls> as BrowserOfCalls).give())
  // The order matters: the guide is loaded second and would replace the folder of `report` if it
  // were remembered too.
  await callTool(LoadSkill, { name: 'report' })
  const { output, text } = await callTool(LoadSkill, { name: 'agent-browser' })
  expect(output).toMatchObject({ state: 'success', origin: 'tesselwick', content: 'Open pages' })
  expect(text).toMatch(/^Skill `agent-browser`\. It comes with the app/)
  expect(await lastLoadedSkillDir({ chatId: CHAT, sessionId: SESSION })).toBe(at('Tesselwick/Skills/report'))
})
