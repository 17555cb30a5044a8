/*
 * Runs the validate-skill command in a real chat shell on a temporary disk and compares exit code,
 * output and error text. The steps build on each other: skills written early are still there for
 * later calls, so their order matters. The last step checks that a link into a folder closed to
 * the chat reveals nothing of what lies there.
 */
import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { broughtCommands } from '../../../shell/brought-commands.ts'
import { runtimeCommands } from '../../commands.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { CHAT, createChatDisk, rule, SESSION } from '../../../shell/file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../../shell/worker/chat-shell.ts'

broughtCommands.from(runtimeCommands).give()

test('the agent is told why its skills cannot be used, but nothing about closed folders', async () => {
  const { at, layout, root, set, write } = createChatDisk()
  set({ folders: [rule(at('Private'), 'never')] })
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { registryDir: path.join(root, 'app') }))
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await layout() })
  const run = async (args: string) => {
    const { exitCode, stderr, stdout } = await shell.exec(`validate-skill ${args}`)
    return [exitCode, stdout, stderr]
  }
  const skills = at('Tesselwick/Skills')
  // Having nothing to check is a success, so the exit code is 0.
  expect(await run('')).toEqual([0, `No skills in ${skills}/ to check.\n`, ''])

  write(path.join(skills, 'good/SKILL.md'), '---\ndescription: Works on files\n---\nDo it.\n')
  write(path.join(skills, 'good/run.py'), '')
  // The description differs from that of the workspace's "good", so the two stay separate skills
  // with one name. That leads to the duplicate-name warning below.
  write(at('.claude/skills/good/SKILL.md'), '---\ndescription: Another one\n---\nDo it.\n')
  // Has a name but no description, and its pyproject.toml comes without a uv.lock, which makes two
  // errors.
  write(path.join(skills, 'bad/SKILL.md'), '---\nname: Bad\n---\n')
  write(path.join(skills, 'bad/pyproject.toml'), '')
  const bad = `bad: 2 error(s), 0 warning(s)
  3 lines, ~6 tokens, 0-character description, 2 file(s)
  error no-description: The front matter of SKILL.md has no description. Agents choose a skill by it.
  error invalid-packages: Skill "bad" is missing uv.lock for its Python dependencies.
`
  const good = `good: 0 error(s), 1 warning(s)
  4 lines, ~13 tokens, 14-character description, 2 file(s)
  warning duplicate-name: 2 skills are named "good", so they are addressed as "claude:good", "workspace:good". Rename this one to be reached by the name you gave it.
`
  // Without arguments all folders are checked in sorted order, and one error among them is enough
  // for exit code 1.
  expect(await run('')).toEqual([1, `${bad}\n${good}`, ''])
  // A path to a file inside a skill stands for the skill. Warnings alone leave the exit code at 0.
  expect(await run(`${skills}/good/run.py`)).toEqual([0, good, ''])
  // The flag may stand between names, and the reports follow the order in which the names were
  // given, not the alphabet.
  const [exitCode, json] = await run('good --json bad')
  expect([exitCode, JSON.parse(String(json))]).toMatchObject([1, [{ name: 'good', stats: { fileCount: 2 } }, { name: 'bad' }]])
  expect(await run('good none')).toEqual([1, '', `validate-skill: no skill named "none" in ${skills}/.\n`])
  expect(await run('../good')).toEqual([1, '', `validate-skill: only skills under ${skills}/ can be checked.\n`])

  write(path.join(skills, 'agent-browser/SKILL.md'), '---\ndescription: Browses\n---\nDo it.\n')
  write(path.join(skills, 'agent-browser/package.json'), '{"dependencies":{"a":"1"}}')
  // The error comes first in the text because errors are printed before warnings.
  expect(await run('agent-browser')).toEqual([1, expect.stringMatching(/error reserved-name.*\n.*warning missing-lockfile/), ''])

  // The text after the opening line would show up only if the closed folder were read. The link
  // must look like a missing skill instead.
  write(at('Private/plans/SKILL.md'), '---\nsecret\n')
  symlinkSync(at('Private/plans'), path.join(skills, 'plans'))
  expect(await run('plans')).toEqual([1, '', expect.stringMatching(/^validate-skill: no skill named "plans" .*\n.* is closed in Settings/)])
})
