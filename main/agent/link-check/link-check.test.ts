/*
 * Tests the link check against real files on disk. The tests share one root folder: before each,
 * the workspace is opened and the configuration pointed into that folder, and `chatWithFiles` then
 * makes a new chat with the files, guide and memory that the links name. Two tests call
 * `brokenLinksIn` directly and compare links and reasons; the last goes through
 * `createEndOfTurnNote` and checks which turns get a note at all.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { plainPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.fixture.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { beforeEach, expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { saveMemory } from '../../memories/memories.ts'
import { brokenLinksIn } from './broken-links.ts'
import { createEndOfTurnNote } from './end-of-turn-note.ts'

const services = plainPathServices()
const rootDir = newFolder()
const at = (...names: string[]) => path.join(rootDir, ...names)

beforeEach(async () => {
  await openWorkspace({ rootDir })
  // The spread keeps the rest of the configuration. `systemSkillsDir` has to be the folder into
  // which `chatWithFiles` writes the guide, since the names of screens and settings are read from
  // there.
  setWorkspaceConfig({
    ...getWorkspaceConfig(),
    systemSkillsDir: at('skills'),
    userDataDir: at('user-data'),
    workFoldersDir: at('work'),
    runtimeDir: at('runtime'),
    workspaceMachineDir: at('machine'),
  } as WorkspaceConfig)
})

async function chatWithFiles() {
  const of = await newChat()
  mkdirSync(path.join(workDir(of.chatId), 'docs'), { recursive: true })
  // The name with a space serves the link form with angle brackets, `[other](<a b.txt>)`.
  for (const name of ['plan.md', 'a b.txt']) writeFileSync(path.join(workDir(of.chatId), name), 'x')
  mkdirSync(at('skills', 'tesselwick-guide'), { recursive: true })
  // Only names in backticks inside parentheses count, and only under the heading asked for.
  // Screens thus gives `files` and `chats`, and Settings gives `memory`. `nope` stands under a
  // third heading, so a link to a screen by that name must still fail.
  writeFileSync(
    at('skills', 'tesselwick-guide', 'reference.md'),
    '# Guide\n## Screens\nFiles (`files`), Chats (`chats`)\n## Settings\nMemory (`memory`)\n## Other\n(`nope`)',
  )
  saveMemory(at('Memory'), { name: 'tea', text: 'Green.' })
  return of
}

test('broken links are reported, with the reason', async () => {
  const { chatId } = await chatWithFiles()
  // `gone.pdf` stands both in the fence and in a link but is expected once. The endings `:12` and
  // `#L3-L5` don't keep `plan.md` from being found, and the link inside a code span isn't judged.
  // The chat `2026` is too short for `WHOLE_CHAT_ID` and passes, while `2026-01-02-old-times-k3x9`
  // matches it and is looked up.
  const reply = `Here: [plan](plan.md), [other](<a b.txt>), [docs](docs), [web](https://example.org/none), [mail](mailto:a@example.org).

\`\`\`files
gone.pdf
plan.md
\`\`\`

[again](gone.pdf) [line](./plan.md:12) [lines](plan.md#L3-L5) [heading](plan.md#costs) [lost](docs/lost.md:12) [up](../lost.md) [named]($TESSELWICK_WORK/plan.md) [folder](plan.md/) ![shot][one] \`[code](nowhere.md)\`
[a](tesselwick://memory/tea) [b](tesselwick://memory/coffee) [c](tesselwick://screen/files) [d](tesselwick://screen/nope)
[e](tesselwick://settings/any) [e](tesselwick://settings/Memory) [f](tesselwick://project/Boat) [g](tesselwick://nowhere/x) [h](tesselwick://task/t1) [i](tesselwick://chat/2026) [j](tesselwick://chat/2026-01-02-old-times-k3x9)

[one]: shot.png`
  // `toEqual` compares the order too. Paths come before app addresses, and the unknown address
  // `nowhere/x` comes before `memory/coffee`, although the reply names it later. `settings/Memory`
  // is missing here because settings are compared in lower case.
  expect(await brokenLinksIn({ chatId, services, text: reply })).toEqual([
    { link: 'gone.pdf', reason: 'no file there' },
    { link: 'docs/lost.md:12', reason: 'no file there' },
    { link: '../lost.md', reason: 'the app opens no link through `..`: write the path without it' },
    { link: '$TESSELWICK_WORK/plan.md', reason: 'the app opens no link with a shell variable: write the full path' },
    { link: 'plan.md/', reason: 'no folder there' },
    { link: 'shot.png', reason: 'no file there' },
    { link: 'tesselwick://nowhere/x', reason: 'not an address the app opens' },
    { link: 'tesselwick://memory/coffee', reason: 'no memory by that name' },
    { link: 'tesselwick://screen/nope', reason: 'no screen by that name' },
    { link: 'tesselwick://settings/any', reason: 'no setting by that name' },
    { link: 'tesselwick://project/Boat', reason: 'no project by that id or name' },
    { link: 'tesselwick://chat/2026-01-02-old-times-k3x9', reason: 'no chat by that id' },
  ])
})

test('a link into a closed place is reported as that, and one to a disk that doesn’t answer not at all', async () => {
  const { chatId } = await chatWithFiles()
  const closed = at('closed')
  mkdirSync(closed)
  writeFileSync(path.join(closed, 'diary.md'), 'x')
  // Replaces two answers of the plain services: paths that start with the closed folder are marked
  // as closed, and those under `/far` can't be determined. Other lookups go through to `services`.
  const ofPerson = plainPathServices({
    absoluteOnDisk: async (given) => ({ at: given, isClosed: given.startsWith(closed) }),
    find: async (given) => (given.startsWith('/far') ? { at: given, is: 'unknown' } : services.find(given)),
  })
  const text = `[a](${closed}/diary.md) [b](${closed}/gone.md) [c](/far/plan.md) [d](/near/plan.md)`
  // `gone.md` doesn't exist, yet it gets the same reason as `diary.md`: being closed goes before
  // being absent, so the note doesn't tell whether the file is there. `/far/plan.md` is left out,
  // since an unknown answer is no proof that a link is broken.
  expect(await brokenLinksIn({ chatId, services: ofPerson, text })).toEqual([
    { link: `${closed}/diary.md`, reason: 'in a place that this chat may not open' },
    { link: `${closed}/gone.md`, reason: 'in a place that this chat may not open' },
    { link: '/near/plan.md', reason: 'no file there' },
  ])
})

test('a turn is corrected only once', async () => {
  const { chatId, sessionId } = await chatWithFiles()
  const judge = createEndOfTurnNote(() => services)
  const message = (role: string, ...parts: object[]) => ({ role, metadata: { finishedAt: new Date() }, parts }) as unknown as SessionMessage
  const says = (text: string) => message('assistant', { type: 'text', text })
  const asked = message('user', { type: 'text', text: 'Where is it?' })
  // Has `finishedAt` like the others but ends in a tool call, so it doesn't count as a finished
  // reply.
  const worked = message('assistant', { type: 'text', text: 'See [this](gone.md).' }, { type: 'tool-bash' })
  const ask = (...messages: SessionMessage[]) => judge({ chatId, messages, sessionId })

  // The broken link stands in the earlier step, not in `Done.`, so this passes only if the text of
  // all steps is checked.
  expect(await ask(asked, worked, says('Done.'))).toMatch(
    /^These links in your reply open nothing:\n- `gone.md`: no file there\nFind .* one short follow-up/,
  )
  expect(await ask(asked, worked)).toBeUndefined()
  const limit = message('assistant', { type: 'data-maxSteps', data: { maxStepCount: 500 } })
  // The synthetic message in between must neither count as an earlier finished reply nor stop the
  // check.
  expect(await ask(asked, worked, { ...limit, metadata: { ...limit.metadata, synthetic: true } }, says('Done.'))).toContain('gone.md')
  // The provider itself ran this search.
  expect(
    await ask(asked, message('assistant', { type: 'tool-web_search', providerExecuted: true }, { type: 'text', text: '[a](gone.md)' })),
  ).toContain('gone.md')
  // The state after a correction: the second reply is still broken, but a finished one precedes
  // it, so no further note comes.
  expect(await ask(asked, says('[a](gone.md)'), says('[a](gone.md)'))).toBeUndefined()
  expect(await ask(asked, says('[a](plan.md)'))).toBeUndefined()
})
