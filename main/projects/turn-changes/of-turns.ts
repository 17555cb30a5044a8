/*
 * Works out what a turn changed in projects, memories and skills, and saves it as a message part.
 * As a turn begins, a snapshot is kept under the turn's key; as it ends, the snapshot is compared
 * with the present state and with the files and tool inputs of the turn's steps. The differences
 * are recorded first and then consumed together with what commands had recorded, so that order
 * matters. The part also notes which of these states the agent already knows.
 */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { MEMORY_FOLDER_NAME, SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { EndedTurn, TurnHook } from '../../agent/contracts.ts'
import { appsToldByTurn, lastToldApps } from '../../agent/context/apps.ts'
import { currentSkills } from '../../agent/request/recorded-values.ts'
import { turnKey, withTurnContext } from '../../base/call-context.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { workspaceSkillsDir } from '../../runtimes/skills/skill-sources.ts'
import { isMemoryFileName, listMemories, memoryFolder, memoryNamed } from '../memories/memories.ts'
import { memoryDigest } from '../memories/memory.ts'
import { PROJECTS_FOLDER_NAME, type Project } from '../projects/project.ts'
import { readProjects } from '../projects/read-projects.ts'
import { consumeSetupChanges, recordMemoryChange, recordProjectChange, recordSetupTouch } from './setup-changes.ts'

// The agent makes and edits projects, memories and skills as files too. What its steps touched of them is told on the turn's card
// like what its commands changed.

/** What there was as a turn began. */
type Setup = { projects: Project[]; memories: Map<string, string>; skills: Set<string> }
/**
 * Holds promises by turn key, so a turn that ends while its snapshot is still being read waits for
 * that same reading. An entry is removed as its turn ends.
 */
const setups = new Map<string, Promise<Setup>>()

async function readSetup(): Promise<Setup> {
  const [projects, memories, skills] = await Promise.all([
    readProjects(getWorkspaceConfig().rootDir),
    listMemories(memoryFolder()),
    skillFolders(),
  ])
  return { projects, memories: new Map(memories.map(({ name, text }) => [name, text])), skills }
}

/** Of the workspace's own skills. */
async function skillFolders(): Promise<Set<string>> {
  // There is none before the first skill.
  const entries = await readdir(workspaceSkillsDir(getWorkspaceConfig()), { withFileTypes: true }).catch(() => [])
  // Anything but a plain file counts, so a link to a skill's folder is included too.
  return new Set(entries.flatMap((entry) => (entry.isFile() ? [] : [entry.name])))
}

export const setupChangesOfTurns: TurnHook = {
  async begins(turn) {
    // The promise is stored before it is awaited, so the turn can be found in the map from the
    // start.
    const setup = readSetup()
    setups.set(turnKey(turn), setup)
    await setup
  },
  async ends(turn) {
    const { chatId, lastStep, sessionId } = turn
    const before = await setups.get(turnKey(turn))
    setups.delete(turnKey(turn))
    const [now, skills] = await Promise.all([readProjects(getWorkspaceConfig().rootDir), skillFolders()])
    // Without a snapshot there is nothing to compare with, so just the changes recorded elsewhere
    // remain.
    if (before) await recordTouched(turn, before, now)
    // The callback answers whether the named thing exists now that the turn is over. Kinds that
    // aren't looked up here count as existing.
    const changes = await consumeSetupChanges(turn, async ({ kind, name }) => {
      if (kind === 'project') return now.some((project) => project.name === name)
      if (kind === 'skill') return skills.has(name)
      if (kind === 'memory') return (await memoryNamed(memoryFolder(), name)) !== undefined
      return true
    })
    // The part is attached to the turn's last step, so a turn without one saves nothing, even
    // though its changes have been consumed by now.
    if (!changes.length || !lastStep) return
    const metadata = { createdAt: new Date(), id: StoreId.newPartId(), messageId: lastStep, sessionId }
    const saved = await ChatWrites.savePart(
      { type: 'data-setupChanges', data: { changes, ...(await toldBy(changes, turn)) }, metadata },
      chatId,
    )
    if (!saved.ok) throw saved.error
  },
}

/** What the agent knows of its own doing: its next message need not tell it. */
async function toldBy(
  changes: readonly SetupChange[],
  { chatId, sessionId }: EndedTurn,
): Promise<{ told?: DataParts['setupChanges']['told'] }> {
  const named = (kind: SetupChange['kind']) => changes.flatMap((change) => (change.kind === kind ? change.name : []))
  const [memories, skills, appNames] = [named('memory'), named('skill'), named('app')]
  const now = skills.length ? await currentSkills() : undefined
  const history = appNames.length ? await ChatReads.history({ chatId, sessionId }) : undefined
  const apps = await appsToldByTurn({ names: appNames, told: history?.ok ? lastToldApps(history.value, sessionId) : undefined })
  const digests = await Promise.all(
    memories.map(async (name) => {
      // A memory that no longer exists is told as null, which differs from leaving its name out.
      const memory = await memoryNamed(memoryFolder(), name)
      return [name, memory ? memoryDigest(memory) : null] as const
    }),
  )
  // Each key is left out when there is nothing to tell of its kind, and with no keys at all `told`
  // itself is omitted.
  const told = {
    ...(apps && { apps }),
    ...(digests.length > 0 && { memory: Object.fromEntries(digests) }),
    ...(now && { skills: Object.fromEntries(skills.map((name) => [`skill:${name}`, now[`skill:${name}`] ?? null])) }),
  }
  return Object.keys(told).length ? { told } : {}
}

/**
 * With the roles user, assistant, user, assistant, the last user message is at 2 and the slice
 * starts at 3. Without a user message the index is -1, so the slice starts at 0 and takes
 * everything.
 */
const stepsOf = (messages: readonly SessionMessage[]) => messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)

/** A folder makes a project, and no look at files tells of one that is empty. Others may make some meanwhile: a step has to name it. */
function madeIn(messages: readonly SessionMessage[], before: Setup, now: readonly Project[]): Project[] {
  // Compared by id, so a project that was merely renamed during the turn doesn't count as made.
  const made = now.filter(({ id }) => !before.projects.some((project) => project.id === id))
  return made.length ? made.filter(({ name }) => isNamedIn(messages, name)) : []
}

/** Nor does a look at files always tell of a memory whose file a step took away, alone or with the whole folder. */
async function forgottenIn(messages: readonly SessionMessage[], before: Setup): Promise<string[]> {
  const now = new Set((await listMemories(memoryFolder())).map(({ name }) => name))
  // A step that removes the whole folder needn't name the memories in it, so naming the folder is
  // enough once it is gone.
  const isFolderGone = !existsSync(memoryFolder()) && isNamedIn(messages, MEMORY_FOLDER_NAME)
  return [...before.memories.keys()].filter((name) => !now.has(name) && (isFolderGone || isNamedIn(messages, name)))
}

/** Whether one of the turn's steps was asked for something of that name. */
const isNamedIn = (messages: readonly SessionMessage[], name: string) =>
  stepsOf(messages).some(({ parts }) =>
    parts.some((part) => isToolPart(part) && JSON.stringify(part.input ?? '').includes(JSON.stringify(name).slice(1, -1))),
  )

/** The files of the person's setup that the turn's steps wrote, by the folder that they lie in. */
function touchedIn(messages: readonly SessionMessage[]): { folder: string; name: string }[] {
  const { rootDir } = getWorkspaceConfig()
  return stepsOf(messages).flatMap(({ parts }) =>
    parts.flatMap((part) => {
      if (part.type !== 'data-stepFacts') return []
      return part.data.files.flatMap(({ change, path: file }) => {
        // With a root of /w, the file /w/a/b/c.md gives folder a and name b. A file directly in
        // the root has no second part and is skipped, as are files that were just read.
        const [folder, name] = path.relative(rootDir, file).split(path.sep)
        return change === 'read' || !name ? [] : [{ folder, name }]
      })
    }),
  )
}

async function recordTouched(turn: EndedTurn, before: Setup, now: readonly Project[]): Promise<void> {
  for (const made of madeIn(turn.messages, before, now)) {
    withTurnContext(turn, () => recordProjectChange({ after: made, id: made.id }, []))
  }
  for (const name of await forgottenIn(turn.messages, before)) {
    withTurnContext(turn, () => recordMemoryChange(name, { after: null, before: before.memories.get(name) ?? null }))
  }
  // Several files written in one project or skill give the same pair several times, and a project
  // made in this turn may come up here again.
  for (const { folder, name } of touchedIn(turn.messages)) {
    if (folder === PROJECTS_FOLDER_NAME) {
      const was = before.projects.find((project) => project.name === name)
      // A project that is gone by the end is recorded with its earlier state. One that is in
      // neither list under this name is skipped.
      const is = now.find((project) => project.name === name) ?? was
      if (is) withTurnContext(turn, () => recordProjectChange({ after: is, id: is.id, ...(was && { before: was }) }, []))
    }
    if (folder === MEMORY_FOLDER_NAME && isMemoryFileName(name)) {
      // The memory's name is the file name without its ending: tea.md becomes tea.
      const memory = name.slice(0, -'.md'.length)
      // Null on either side means that there was no such memory then: before for a new one, after
      // for one that is gone.
      const after = (await memoryNamed(memoryFolder(), memory))?.text ?? null
      withTurnContext(turn, () => recordMemoryChange(memory, { after, before: before.memories.get(memory) ?? null }))
    }
    if (folder === SKILLS_FOLDER_NAME) {
      withTurnContext(turn, () => recordSetupTouch({ existedBefore: before.skills.has(name), kind: 'skill', name }))
    }
  }
}
