/*
 * Turns the stored states of asks into the plain objects that windows draw as cards, and into the
 * answers shown beside a chat's questions. Work runs in two phases: drawerFor first does the slow
 * lookups of computer names and folders, then synchronous mappers, one for each kind of ask, build
 * the result from that Drawer. The exported functions asksOf, givenOnCards and signInOfCall differ
 * in which states they pick before going through these phases. Computer names are also kept
 * between calls in a map that the whole module shares.
 */
import { realpath, stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type {
  AskRecord,
  PermissionAskRecord,
  QuestionAskRecord,
  SignInAskRecord,
} from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskState } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { answerableElsewhere, answerOf, waitsFor } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import type { DrawnAsk, GivenOnCard, PermissionAsk, QuestionAsk, SignInAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { readDeviceName } from '@tesselwick/workspace/lib/files/device-file.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { newHomeFolder } from '../../permissions/rules/folder-to-ask-for.ts'

/**
 * Holds only names that were really read. An entry stays until the process ends, so storing a
 * fallback such as 'another computer' here would stop the later lookups.
 */
const names = new Map<DeviceId, string>()

/** Returns the name of a computer. If the computer's own file hasn't arrived yet, the next call looks for it again. */
export async function computerName(device: DeviceId, here: DeviceId): Promise<string> {
  const known = names.get(device)
  if (known !== undefined) return known
  const name = await readDeviceName({ device, devicesDir: workspaceLayout(getWorkspaceConfig().rootDir).devicesDir })
  if (name === undefined) return device === here ? 'this computer' : 'another computer'
  names.set(device, name)
  return name
}

/** The computer that draws the cards, and the names of the computers that the asks mention. */
type Drawer = {
  here: DeviceId
  /**
   * Synchronous, so it can only return names gathered beforehand. A device that drawerFor didn't
   * collect shows as 'another computer'.
   */
  nameOf: (device: DeviceId) => string
  /** What exists on this computer at the folder that is asked for. */
  found?: (target: string) => Found | undefined
}
/**
 * An empty object means there is nothing special to tell, as for an ordinary existing folder.
 */
type Found = Pick<PermissionAsk, 'isFile' | 'isNew' | 'leadsTo'>

/** Returns the asks that still wait on the person, as this computer's windows draw them. */
export async function asksOf(states: readonly AskState[], here: DeviceId): Promise<DrawnAsk[]> {
  // Filtering comes first, so that no name or folder is looked up for an ask that gets no card.
  const live = states.filter(waitsFor)
  const drawer = await drawerFor(live, here)
  return live.map((state) => drawnAsk(state, drawer))
}

async function drawerFor(states: readonly AskState[], here: DeviceId): Promise<Drawer> {
  const devices = new Set(
    states.flatMap(({ ask, away, overtaken = [], pending }) => {
      const given = ask.stage.is === 'open' ? undefined : ask.stage.answer
      // Collects each device that a mapper may name: the one that asked and those that answered.
      // Absent entries become an empty list and vanish, and the Set makes two asks from one
      // computer cost one lookup. A mapper that names a further device needs it added here.
      return [ask, away, pending, given, ...overtaken].flatMap((one) => one?.device ?? [])
    }),
  )
  const found = new Map(await Promise.all(Array.from(devices, async (device) => [device, await computerName(device, here)] as const)))
  // Only folders asked for on this computer are looked at. The same path on another computer may
  // hold something else, so those cards get no details.
  const folders = states.flatMap(({ ask }) => (ask.kind === 'permission' && ask.on === 'folder' && ask.device === here ? [ask.target] : []))
  const places = new Map(await Promise.all(folders.map(async (folder) => [folder, await foundAt(folder)] as const)))
  return { here, nameOf: (device) => found.get(device) ?? 'another computer', found: (target) => places.get(target) }
}

/** A network disk that doesn't answer must not hold up a card. */
const FOUND_WITHIN_MS = 1000

async function foundAt(target: string): Promise<Found> {
  // Both looks run side by side, so a silent disk costs about one second and not two. A look
  // without a result counts as undefined, and the card then just lacks that detail.
  const [place, stats] = await Promise.all([settledWithin(realpath(target), FOUND_WITHIN_MS), settledWithin(stat(target), FOUND_WITHIN_MS)])
  if (newHomeFolder(os.homedir(), target) === target) return { isNew: true }
  // Comparing with path.resolve keeps a mere difference in spelling from counting as a link:
  // '/a/b/' resolves to '/a/b', which equals its real path, so leadsTo stays out. If '/a/b' is a
  // link to '/c', leadsTo is '/c'.
  return { ...(stats?.isFile() && { isFile: true }), ...(place !== undefined && place !== path.resolve(target) && { leadsTo: place }) }
}

function drawnAsk(state: AskState, drawer: Drawer): DrawnAsk {
  if (isAskOfKind(state, 'permission')) return permissionAskOf(state, drawer)
  if (isAskOfKind(state, 'question')) return questionAskOf(state, drawer)
  // The cast takes whatever is neither a permission nor a question for a sign-in, so a new kind of
  // ask needs its own branch above this line.
  return signInAskOf(state as AskState<SignInAskRecord>, drawer)
}

/**
 * Narrows the whole state and not just its ask, which a plain comparison of state.ask.kind
 * wouldn't do for the compiler.
 */
export const isAskOfKind = <Kind extends AskRecord['kind']>(
  state: AskState,
  kind: Kind,
): state is AskState<Extract<AskRecord, { kind: Kind }>> => state.ask.kind === kind

const baseOf = (state: AskState, { here, nameOf }: Drawer) => ({
  id: state.ask.id,
  answerable: answerableElsewhere(state),
  askedAt: state.ask.askedAt,
  askers: state.askers,
  computer: nameOf(state.ask.device),
  device: state.ask.device,
  here: state.ask.device === here,
})

function permissionAskOf(state: AskState<PermissionAskRecord>, drawer: Drawer): PermissionAsk {
  const { ask, away } = state
  const { failed, on, page, programs, stage, target } = ask
  const base = baseOf(state, drawer)
  // Order matters in this object: answerable must follow the spread of base to replace its value,
  // since a permission asked for on this computer can always be answered here. The conditional
  // spreads leave a key out altogether when there is nothing to show.
  return {
    ...base,
    answerable: base.here || base.answerable,
    kind: on,
    target,
    ...(on === 'folder' && drawer.found?.(target)),
    status: stage.is === 'waiting' ? stage.on : 'open',
    ...(page && { page }),
    ...(programs && { programs }),
    ...decided(state, drawer),
    ...(away?.kind === 'permission' && { away: { by: drawer.nameOf(away.device), decision: away.decision } }),
    ...(failed?.kind === 'permission' && { failed: { decision: failed.decision, message: failed.message } }),
  }
}

/** Returns the answer that the card shows: the one being carried out, or else the next one in line. */
function decided(state: AskState, { nameOf }: Drawer): Pick<PermissionAsk, 'allowed' | 'answered'> {
  const { stage } = state.ask
  // A waiting stage already carries its decision in allowed. With an answer, the card names who
  // gave it and marks it as taken; without one, only the decision is passed on, as there is nobody
  // to name.
  if (stage.is === 'waiting') {
    const { allowed, answer } = stage
    return answer ? { answered: { by: nameOf(answer.device), decision: allowed, taken: true } } : { allowed }
  }
  const answer = answerOf(state)
  return answer?.kind === 'permission'
    ? { answered: { by: nameOf(answer.device), decision: answer.decision, taken: stage.is === 'taken' } }
    : {}
}

function questionAskOf(state: AskState<QuestionAskRecord>, drawer: Drawer): QuestionAsk {
  const { ask, away } = state
  const { card, held, messageId, questions, stage } = ask
  const answer = answerOf(state)
  // The question field is one line made from all the questions: ['Which\n folder?', 'And why?']
  // becomes 'Which folder? And why?'. The untouched list goes along in questions.
  return {
    ...baseOf(state, drawer),
    kind: 'question',
    question: questions.join(' ').replace(/\s+/g, ' ').trim(),
    questions,
    messageId,
    ...(card && { card }),
    ...(held && { held }),
    ...(answer?.kind === 'question' && {
      answered: { answer: answer.answer, by: drawer.nameOf(answer.device), taken: stage.is === 'taken' },
    }),
    ...(away && { away: { by: drawer.nameOf(away.device) } }),
  }
}

function signInAskOf(state: AskState<SignInAskRecord>, drawer: Drawer): SignInAsk {
  const { ask } = state
  const { apps, messageId, partId, stage } = ask
  const answer = answerOf(state)
  return {
    ...baseOf(state, drawer),
    kind: 'sign-in',
    apps,
    messageId,
    partId,
    ...(answer && { answered: { by: drawer.nameOf(answer.device), taken: stage.is === 'taken' } }),
  }
}

/** Returns the answers to a chat's questions that the computer which asked hasn't taken up, or came too late for it. */
export async function givenOnCards(states: readonly AskState[], here: DeviceId): Promise<GivenOnCard[]> {
  const questions = states.flatMap((state) => (isAskOfKind(state, 'question') ? [state] : []))
  const { nameOf } = await drawerFor(questions, here)
  return questions.flatMap((state): GivenOnCard[] => {
    const { ask, away, live, overtaken = [] } = state
    // An answer is on its way only while the ask is live and another computer raised it. For an
    // ask of this computer it is left out here.
    const onItsWay = live && ask.device !== here ? answerOf(state) : undefined
    // One question can yield several entries, in this order: the answer on its way, the one from
    // away, then the overtaken ones. Only the first gets awaits, which names the computer that
    // still has to take it up; it is recognised by object identity.
    return [onItsWay, away, ...overtaken].flatMap((given) =>
      given?.kind === 'question'
        ? { partId: ask.partId, answer: given.answer, by: nameOf(given.device), ...(given === onItsWay && { awaits: nameOf(ask.device) }) }
        : [],
    )
  })
}

/**
 * Returns the card that a `connect_app` call put up, or the live one if it was raised again. Returns nothing for a call that raised no
 * card.
 */
export async function signInOfCall(
  states: readonly AskState[],
  partId: string,
  here: DeviceId,
): Promise<(SignInAsk & { live: boolean }) | null> {
  const ofCall = states.flatMap((state) => (isAskOfKind(state, 'sign-in') && state.ask.partId === partId ? [state] : []))
  // Several asks can share one partId. A live one wins wherever it stands in the list; otherwise
  // the last one counts.
  const state = ofCall.find(({ live }) => live) ?? ofCall.at(-1)
  return state ? { ...signInAskOf(state, await drawerFor([state], here)), live: state.live } : null
}
