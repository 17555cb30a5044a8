import { isSameName } from '@tesselwick/shared/folder-names.ts'
import { existsSync } from 'node:fs'
import { readdir, realpath } from 'node:fs/promises'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { writtenBy } from '@tesselwick/workspace/lib/chat-list/message-facts.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { memoryFolder, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { MEMORY_FOLDER_NAME, PROJECT_FILE_NAME, SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { AgentsInstructions, SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { EndedTurn, TurnHook } from '../../base/turns/turn-hook.ts'
import { appsToldByTurn, lastToldApps } from '../context/apps.ts'
import { currentSkills } from '../request/recorded-values.ts'
import { turnKey, withTurnContext } from '../../base/turns/call-context.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { workspaceSkillsDir } from '../../base/skills/skill-sources.ts'
import { hostPathOf } from '../../shell/paths/spelling.ts'
import { hasLeftPrograms } from '../../shell/processes/left/left-of-session.ts'
import { isMemoryFileName, listMemories, memoryNamed } from '../../memories/memories.ts'
import { memoryDigest } from '../../memories/memory.ts'
import { PROJECTS_FOLDER_NAME, type Project } from '../../projects/projects/project.ts'
import { readProjects } from '../../projects/projects/read-projects.ts'
import {
  consumeSetupChanges,
  recordLikelyMemoryChange,
  recordMemoryChange,
  recordProjectChange,
  recordSetupTouch,
  type MemoryTexts,
} from '../../base/turns/setup-changes.ts'
import { noteAgentsInstructions, noteWorkOnInstructions, workspaceInstructionsText } from './agents-instructions.ts'

// Agents also create and edit projects, memories and skills as plain files. Such changes are shown on the turn's card, like those made by
// commands.

/** The person's setup when a turn began. */
type Setup = { instructions: string | null; projects: Project[]; memories: Map<string, string>; skills: Set<string> }
const setups = new Map<string, Promise<Setup>>()

async function readSetup(): Promise<Setup> {
  const [instructions, projects, memories, skills] = await Promise.all([
    workspaceInstructionsText(),
    readProjects(getWorkspaceConfig().rootDir),
    listMemories(memoryFolder()),
    skillFolders(),
  ])
  return { instructions, projects, memories: new Map(memories.map(({ name, text }) => [name, text])), skills }
}

/** Returns the names of the workspace's own skills. */
async function skillFolders(): Promise<Set<string>> {
  // The folder doesn't exist before the first skill.
  const entries = await readdir(workspaceSkillsDir(getWorkspaceConfig()), { withFileTypes: true }).catch(() => [])
  return new Set(entries.flatMap((entry) => (entry.isFile() ? [] : [entry.name])))
}

export const setupChangesOfTurns: TurnHook = {
  async begins(turn) {
    const setup = readSetup()
    setups.set(turnKey(turn), setup)
    await Promise.all([setup, noteWorkOnInstructions(() => true)])
  },
  async ends(turn) {
    const { chatId, lastStep, sessionId } = turn
    const before = await setups.get(turnKey(turn))
    setups.delete(turnKey(turn))
    const [now, skills] = await Promise.all([readProjects(getWorkspaceConfig().rootDir), skillFolders()])
    const likely = before ? await recordTouched(turn, before, { projects: now, skills }) : new Set<string>()
    const changes = await consumeSetupChanges(turn, ({ kind, name }) => {
      if (kind === 'project') return now.some((project) => isSameName(project.name, name))
      if (kind === 'skill') return skills.has(name)
      return true
    })
    const instructions = before && (await instructionsChangedIn(turn, before))
    await noteWorkOnInstructions(() => setups.size > 0 || hasLeftPrograms())
    if ((!changes.length && !instructions) || !lastStep) return
    // Don't record uncertain changes as known: if the person made them, the agent still has to be told.
    const known = changes.filter(({ kind, name }) => kind !== 'memory' || !likely.has(name))
    const metadata = { createdAt: new Date(), id: StoreId.newPartId(), messageId: lastStep, sessionId }
    const saved = await ChatWrites.savePart(
      { type: 'data-setupChanges', data: { changes, ...(instructions && { instructions }), ...(await toldBy(known, turn)) }, metadata },
      chatId,
    )
    if (!saved.ok) throw saved.error
  },
}

/** Returns what the agent knows because it did it, so that its next message needn't say so. */
async function toldBy(
  changes: readonly SetupChange[],
  { chatId, sessionId }: EndedTurn,
): Promise<{ told?: DataParts['setupChanges']['told'] }> {
  const named = (kind: SetupChange['kind']) => changes.flatMap((change) => (change.kind === kind ? change.name : []))
  const [skills, appNames] = [named('skill'), named('app')]
  const now = skills.length ? await currentSkills() : undefined
  const history = appNames.length ? await ChatReads.history({ chatId, sessionId }) : undefined
  const apps = await appsToldByTurn({ names: appNames, told: history?.ok ? lastToldApps(history.value, sessionId) : undefined })
  // Uses the state at the end of the turn, so that later corrections by the person are still news to the agent.
  const digests = changes.flatMap(({ memory, name }) =>
    memory ? [[name, memory.after === null ? null : memoryDigest({ text: memory.after })] as const] : [],
  )
  const told = {
    ...(apps && { apps }),
    ...(digests.length > 0 && { memory: Object.fromEntries(digests) }),
    ...(now && { skills: Object.fromEntries(skills.map((name) => [`skill:${name}`, now[`skill:${name}`] ?? null])) }),
  }
  return Object.keys(told).length ? { told } : {}
}

const stepsOf = (messages: readonly SessionMessage[]) => messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)

/**
 * Returns the projects that the turn created. Creating a folder creates a project, and an empty folder doesn't show up among changed files.
 * Others may create projects meanwhile, so a step must mention the name.
 */
function madeIn(messages: readonly SessionMessage[], before: Setup, now: readonly Project[]): Project[] {
  const made = now.filter(({ id }) => !before.projects.some((project) => project.id === id))
  return made.length ? made.filter(({ name }) => isNamedIn(messages, name)) : []
}

/**
 * Returns the memories that the turn probably changed, although no step is known to have written them: a script may have, or the whole
 * folder was removed. The person or another chat could also have changed them.
 */
async function likelyMemories(messages: readonly SessionMessage[], before: Setup): Promise<[name: string, MemoryTexts][]> {
  const now = new Map((await listMemories(memoryFolder())).map(({ name, text }) => [name, text]))
  const isFolderGone = !existsSync(memoryFolder()) && isNamedIn(messages, MEMORY_FOLDER_NAME)
  return [...new Set([...before.memories.keys(), ...now.keys()])].flatMap((name) => {
    const texts = { before: before.memories.get(name) ?? null, after: now.get(name) ?? null }
    if (texts.after === texts.before) return []
    const isLikely = texts.after === null ? isFolderGone || isNamedIn(messages, name) : isNamedIn(messages, `${name}.md`)
    return isLikely ? [[name, texts]] : []
  })
}

/** Whether the input of one of the turn's steps mentions this name. */
const isNamedIn = (messages: readonly SessionMessage[], name: string) =>
  stepsOf(messages).some(({ parts }) =>
    parts.some((part) => isToolPart(part) && JSON.stringify(part.input ?? '').includes(JSON.stringify(name).slice(1, -1))),
  )

/** Returns the setup files that the turn's steps wrote, each as its path segments below the workspace's folder. */
async function touchedIn({ chatId, messages }: EndedTurn): Promise<string[][]> {
  const { rootDir } = getWorkspaceConfig()
  const written = stepsOf(messages).flatMap(({ parts }) =>
    parts.flatMap((part) => {
      if (part.type === 'data-stepFacts') return part.data.files.flatMap(({ change, path: file }) => (change === 'read' ? [] : file))
      return isToolPart(part) ? writtenBy(part).map((file) => path.resolve(workDir(chatId), hostPathOf(file))) : []
    }),
  )
  const realRoot = await realpath(rootDir).catch(() => rootDir)
  const below = await Promise.all(
    Array.from(new Set(written), async (file) => {
      // The step may have used a link. For a deleted file, only its name is known.
      const real = await realpath(file).catch(() => file)
      return hostPathWithin(realRoot, real) ?? hostPathWithin(rootDir, file)
    }),
  )
  return below.flatMap((steps) => (steps === null ? [] : [steps.split('/').slice(1)]))
}

/**
 * Returns the turn's change to the instructions for all chats. If no step is known to have written or named the file, returns nothing,
 * because another chat may have changed it. Later chats still treat the text as an agent's.
 */
async function instructionsChangedIn(turn: EndedTurn, { instructions }: Setup): Promise<AgentsInstructions | undefined> {
  const after = await workspaceInstructionsText()
  if (after === instructions) return undefined
  const change = { file: PROJECT_FILE_NAME, before: instructions, after }
  const isKnown =
    isNamedIn(turn.messages, PROJECT_FILE_NAME) || (await touchedIn(turn)).some((steps) => steps.join('/') === PROJECT_FILE_NAME)
  if (!isKnown) return undefined
  await noteAgentsInstructions(change)
  return change
}

/** Records the changes of the turn's steps. Returns the memories that the turn only probably changed. */
async function recordTouched(turn: EndedTurn, before: Setup, now: Pick<Setup, 'projects' | 'skills'>): Promise<Set<string>> {
  const { messages } = turn
  for (const made of madeIn(messages, before, now.projects)) {
    withTurnContext(turn, () => recordProjectChange({ after: made, id: made.id }, []))
  }
  for (const [folder, name, ...rest] of await touchedIn(turn)) {
    if (!name) continue
    if (folder === PROJECTS_FOLDER_NAME) {
      const was = before.projects.find((project) => project.name === name)
      const is = now.projects.find((project) => project.name === name)
      const after = is ?? was
      // Files that are merely added to a project's folder don't change the project.
      const isChanged = !is || !was || rest.join('/') === PROJECT_FILE_NAME
      if (after && isChanged) withTurnContext(turn, () => recordProjectChange({ after, id: after.id, ...(was && { before: was }) }, []))
    }
    if (folder === MEMORY_FOLDER_NAME && !rest.length && isMemoryFileName(name)) {
      const memory = name.slice(0, -'.md'.length).normalize('NFC')
      const after = (await memoryNamed(memoryFolder(), memory))?.text ?? null
      withTurnContext(turn, () => recordMemoryChange(memory, { after, before: before.memories.get(memory) ?? null }))
    }
    if (folder === SKILLS_FOLDER_NAME) {
      withTurnContext(turn, () => recordSetupTouch({ existedBefore: before.skills.has(name), kind: 'skill', name }))
    }
  }
  for (const name of now.skills.difference(before.skills)) {
    if (isNamedIn(messages, name)) withTurnContext(turn, () => recordSetupTouch({ existedBefore: false, kind: 'skill', name }))
  }
  const likely = await likelyMemories(messages, before)
  return new Set(likely.flatMap(([name, texts]) => (withTurnContext(turn, () => recordLikelyMemoryChange(name, texts)) ? name : [])))
}
