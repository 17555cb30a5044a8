import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { writtenBy } from '@tesselwick/workspace/lib/chat-list/message-facts.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { memoryFolder, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { MEMORY_FOLDER_NAME, PROJECT_FILE_NAME, SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { AgentsInstructions, SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { z } from 'zod'
import { turnKey, withTurnContext } from '../../base/turns/call-context.ts'
import {
  consumeSetupChanges,
  recordLikelyMemoryChange,
  recordMemoryChange,
  recordProjectChange,
  recordSetupTouch,
  resumeSetupChanges,
} from '../../base/turns/setup-changes.ts'
import { beginNote, noteInTurn, tellCutOffTurns, tellTurn } from '../../base/turns/notes-under-way.ts'
import type { EndedTurn, TurnHook } from '../../base/turns/turn-hook.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { memoryDigest } from '../../memories/memory.ts'
import { isProjectInTrash } from '../../projects/projects/bring-back.ts'
import { PROJECTS_FOLDER_NAME } from '../../projects/projects/project.ts'
import { changesIn, journalLength, journalOf, placesOf } from '../../shell/changes/journal.ts'
import { reportsChanges } from '../../shell/changes/reports.ts'
import { standingInstructions } from '../../shell/file-system/standing-instructions.ts'
import { hostPathOf } from '../../shell/paths/spelling.ts'
import { hasLeftPrograms } from '../../shell/processes/left/left-of-session.ts'
import { appsToldByTurn, lastToldApps } from '../context/apps.ts'
import { currentSkills } from '../request/recorded-values.ts'
import { areInstructionsHeld, markAgentsInstructions, noteWorkOnInstructions, takeInstructionsOf } from './agents-instructions.ts'
import { followLateChanges, followReadings, tellLateChanges, type ToldMemory } from './late-changes.ts'
import { followPersonsSetup } from './persons-changes.ts'
import { pairsOf, readSetup, SetupSchema, type Setup } from './setup.ts'

// Agents also create and edit projects, memories and skills as plain files. Such changes are shown on the turn's card, like those made by
// commands.

/**
 * What a turn found, and what the person has changed there meanwhile, each as its place in the workspace's folder. `read`: the memories that
 * others have read meanwhile.
 */
type Running = { setup: Promise<Setup>; persons: Set<string>; read: Map<string, ToldMemory>; leave: () => void }
const running = new Map<string, Running>()
const PersonsSchema = z.object({ persons: z.string() })

export const setupChangesOfTurns: TurnHook = {
  async begins(turn) {
    await saveCutOffSetups(turn.sessionId)
    beginNote('setup', turn)
    const persons = new Set<string>()
    const leavePersons = followPersonsSetup((place) => {
      persons.add(place)
      noteInTurn('setup', turn, [{ persons: place }])
    })
    const read: Running['read'] = new Map()
    const leaveReadings = followReadings(({ memories = [] }) => {
      for (const { name, text } of memories) read.set(`${name}\n${text}`, { name, text })
    })
    const setup = readSetup()
    running.set(turnKey(turn), { setup, persons, read, leave: () => [leavePersons, leaveReadings].forEach((leave) => leave()) })
    const noteFound = async () => {
      const found = await setup
      noteInTurn('setup', turn, [{ found }])
      await tellLateChanges(found)
    }
    await Promise.all([noteFound(), noteWorkOnInstructions(() => true)])
  },
  async ends(turn) {
    const begun = running.get(turnKey(turn))
    begun?.leave()
    running.delete(turnKey(turn))
    await tellTurn('setup', turn, async () =>
      tellChanges(turn, begun && { ...(await begun.setup), persons: begun.persons, read: begun.read }),
    )
  },
}

/** Adds to the replies of turns that were cut off what these had changed: of one session, before it gets another reply, or of all. */
export const saveCutOffSetups = (only?: SessionId): Promise<void> =>
  tellCutOffTurns(
    'setup',
    async ({ lines, turn }) => {
      const setup = lines.map((line) => SetupSchema.safeParse('found' in line ? line.found : undefined).data).find((each) => each)
      const messages = setup ? unwrap(await ChatReads.history(turn)) : []
      const reply = stepsOf(messages).findLast(({ role }) => role === 'assistant')
      if (!setup || !reply || reply.parts.some(({ type }) => type === 'data-setupChanges')) return
      resumeSetupChanges(turn, lines)
      const persons = new Set(lines.flatMap((line) => PersonsSchema.safeParse(line).data?.persons ?? []))
      await tellChanges({ ...turn, lastStep: reply.id, messages }, { ...setup, persons }, lines)
    },
    only,
  )

type Before = Setup & { persons: ReadonlySet<string>; read?: Running['read'] }

/** Saves what the turn changed to its last reply. */
async function tellChanges(turn: EndedTurn, before: Before | undefined, lines?: readonly object[]): Promise<void> {
  const { chatId, lastStep, sessionId } = turn
  const journal = journalOf(sessionId)
  const toldTo = journal === undefined ? 0 : journalLength(journal)
  const now = await readSetup()
  const likely = before ? await withTurnContext(turn, () => recordFound(turn, before, now)) : new Set<string>()
  const changes = await consumeSetupChanges(turn, ({ kind, name, project }) => {
    if (kind === 'project') return now.projects.some(({ id }) => id === project?.id)
    if (kind === 'skill') return now.skills.some((skill) => skill.name === name)
    return true
  })
  const instructions = takeInstructionsOf(turn, lines) ?? (before && (await instructionsChangedIn(turn, before)))
  await noteWorkOnInstructions(() => running.size > 0 || hasLeftPrograms())
  await tellLateChanges(now)
  // After most turns, nothing is left that could change more.
  if (journal !== undefined && (journalLength(journal) > toldTo || (await hasLeftPrograms())))
    await followLateChanges(turn, journal, toldTo)
  if ((!changes.length && !instructions) || !lastStep) return
  // Don't record uncertain changes as known: if the person made them, the agent still has to be told.
  const known = changes.filter(({ kind, name }) => kind !== 'memory' || !likely.has(name))
  const metadata = { createdAt: new Date(), id: newPartIn(turn.chatId), messageId: lastStep, sessionId }
  const saved = await ChatWrites.savePart(
    { type: 'data-setupChanges', data: { changes, ...(instructions && { instructions }), ...(await toldBy(known, turn)) }, metadata },
    chatId,
  )
  if (!saved.ok) throw saved.error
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
 * Whether the input of one of the turn's steps mentions this name. Only where the system doesn't report what programs change can that mean
 * that the turn changed the thing.
 */
async function namedIn({ messages }: EndedTurn): Promise<(name: string) => boolean> {
  if (await reportsChanges()) return () => false
  const inputs = stepsOf(messages).flatMap(({ parts }) =>
    parts.flatMap((part) => (isToolPart(part) ? JSON.stringify(part.input ?? '') : [])),
  )
  return (name) => inputs.some((input) => input.includes(JSON.stringify(name).slice(1, -1)))
}

/** Returns the setup files that the turn's steps wrote, each as its path segments below the workspace's folder. */
async function touchedIn({ chatId, messages, sessionId }: EndedTurn): Promise<string[][]> {
  const { rootDir } = getWorkspaceConfig()
  const journal = journalOf(sessionId)
  const noted = journal === undefined ? [] : (await changesIn(journal)).changes.flatMap(placesOf)
  const told = stepsOf(messages).flatMap(({ parts }) =>
    parts.flatMap((part) => {
      if (part.type === 'data-stepFacts') return part.data.files.flatMap(({ change, path: file }) => (change === 'read' ? [] : file))
      return isToolPart(part) ? writtenBy(part).map((file) => path.resolve(workDir(chatId), hostPathOf(file))) : []
    }),
  )
  const realRoot = await realpath(rootDir).catch(() => rootDir)
  const below = await Promise.all(
    Array.from(new Set([...noted, ...told]), async (file) => {
      // The step may have used a link. For a deleted file, only its name is known.
      const real = await realpath(file).catch(() => file)
      return hostPathWithin(realRoot, real) ?? hostPathWithin(rootDir, file)
    }),
  )
  return below.flatMap((steps) => (steps === null ? [] : [steps.split('/').slice(1)]))
}

/**
 * Returns what programs of the turn's have changed in the instructions for all chats, unless these were closed to them. If no step is known to
 * have written or named the file, returns nothing, because another chat may have changed it. Later chats still treat the text as an agent's.
 */
async function instructionsChangedIn(turn: EndedTurn, { instructions }: Setup): Promise<AgentsInstructions | undefined> {
  const after = standingInstructions()
  if (after === instructions || (instructions !== null && (await areInstructionsHeld()))) return undefined
  const change = { file: PROJECT_FILE_NAME, before: instructions, after }
  const isKnown = (await namedIn(turn))(PROJECT_FILE_NAME) || (await touchedIn(turn)).some((steps) => steps.join('/') === PROJECT_FILE_NAME)
  if (!isKnown) return undefined
  await markAgentsInstructions(change)
  return change
}

/**
 * Records what is different from before the turn, as far as the turn did it: its steps wrote it or name it, and the person didn't change it
 * in the app meanwhile. Returns the memories that the turn only probably changed.
 */
async function recordFound(turn: EndedTurn, before: Before, now: Setup): Promise<Set<string>> {
  const written = new Set((await touchedIn(turn)).map((steps) => steps.join('/')))
  const isNamed = await namedIn(turn)
  const isPersons = (place: string) => before.persons.has(place)
  const isWrittenIn = (place: string) => Array.from(written).some((file) => file === place || file.startsWith(`${place}/`))
  const likely = new Set<string>()

  for (const { is, latest: project, was } of pairsOf(before.projects, now.projects)) {
    const place = `${PROJECTS_FOLDER_NAME}/${project.name}`
    const isMoved = was?.name !== is?.name && !isPersons(place) && (isNamed(project.name) || isWrittenIn(place))
    // Files that are merely added to a project's folder don't change the project.
    const isDescribed = is && [was, is].some((each) => each && written.has(`${PROJECTS_FOLDER_NAME}/${each.name}/${PROJECT_FILE_NAME}`))
    if (!isMoved && !isDescribed) continue
    // If somebody else made or renamed the project, it was so before.
    const found = isMoved ? was : project
    const fields = found && found.name !== project.name ? [{ field: 'name' as const, before: found.name, after: project.name }] : []
    const gone = is ? undefined : was?.identity
    const trashed = gone && (await isProjectInTrash({ ...project, identity: gone })) ? gone : undefined
    recordProjectChange({ id: project.id, after: project, ...(found && { before: found }), ...(trashed && { trashed }) }, fields)
  }

  const isFolderGone = !existsSync(memoryFolder()) && isNamed(MEMORY_FOLDER_NAME)
  for (const { is, latest, was } of pairsOf(before.memories, now.memories)) {
    const { name } = latest
    const file = `${name}.md`
    if ((is?.text === was?.text && is?.name === was?.name) || isPersons(`${MEMORY_FOLDER_NAME}/${file}`)) continue
    const isWritten = written.has(`${MEMORY_FOLDER_NAME}/${file}`)
    if (!isWritten && !isNamed(is ? file : name) && !(isFolderGone && !is)) continue
    const renamedFrom = is && was && is.name !== was.name ? { renamedFrom: was.name } : {}
    const texts = { before: was?.text ?? null, after: is?.text ?? null, ...renamedFrom }
    if (isWritten) recordMemoryChange(name, texts)
    else if (recordLikelyMemoryChange(name, texts)) likely.add(name)
  }
  // Another chat was told what the turn has put there and taken back.
  for (const { name, text } of before.read?.values() ?? []) {
    const place = `${MEMORY_FOLDER_NAME}/${name}.md`
    const [was, is] = [before, now].map(({ memories }) => memories.find((memory) => memory.name === name)?.text)
    if (text && text !== was && text !== is && written.has(place) && !isPersons(place))
      if (recordLikelyMemoryChange(name, { before: was ?? null, after: text })) likely.add(name)
  }

  for (const { is, latest, was } of pairsOf(before.skills, now.skills)) {
    const { name } = latest
    const place = `${SKILLS_FOLDER_NAME}/${name}`
    const isMoved = was?.name !== is?.name && isNamed(name) && !isPersons(place)
    if (isMoved || isWrittenIn(place)) recordSetupTouch({ existedBefore: was !== undefined, kind: 'skill', name })
  }
  return likely
}
