/*
 * Runs the choice of a workspace folder, from the suggested or picked folder to the call that puts
 * the workspace there. Picks and suggestions are checked by the main process, and the reducer's
 * flow records what the page shows. goOn and pickFolder go through busy, so they cannot overlap,
 * and goOn ends in place when there is no workspace yet or in goTo when there is one. Both send
 * “moving” before their call, and refusals and failures send “moveEnded” to release the page.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useReducer, useState } from 'react'
import { folderOf } from '../../../../../shared/host-path.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { reasonOf } from '../../../../rpc/reason-of.ts'
import { toast } from '../../../ui/toast/index.ts'
import { STAYED_OPEN } from '../../destination/destination-words.ts'
import { showRefusal } from '../../destination/show-refusal.ts'
import {
  destinationStep,
  folderFlowStep,
  initialFolderFlow,
  type Destination,
  type DestinationStep,
  type FolderFlow,
  type FolderFlowEvent,
  type RefusalReason,
} from '../../folder-flow.ts'
import { LOST_WORDS } from './lost-words.ts'

/** What is begun stands on screen before the main process is busy with it. */
const PAGE_SHOWN_MS = 350

type Offered = { inDocuments: string; inHome: string }
type Way = Extract<DestinationStep, { type: 'move' | 'open' }>
/** A picked folder that holds other files, and the one that would be made in it. */
type MakeChoice = { folder: Destination; itself: Destination; lost: boolean }

type FlowInput = { hasWorkspace: boolean; isFirst: boolean; hold: () => void; onContinue: () => void }

export type FolderFlowControls = {
  flow: FolderFlow
  send: (event: FolderFlowEvent) => void
  offered: Offered | undefined
  suggestion: Destination | undefined
  isBusy: boolean
  /** The folder is chosen, and the app has to be started again by the person. */
  waitsForStart: boolean
  /**
   * Set while a picked folder leaves two possible destinations; undefined when there is nothing to
   * ask.
   */
  question: MakeChoice | undefined
  /** Ends the question with the folder to use; without one nothing was picked. */
  answerQuestion: (destination?: Destination) => void
  goOn: () => void
  pickFolder: (purpose: { lost: boolean; opens: boolean }) => void
  /** Gives a workspace that was lost back to the app. */
  placeAt: (path: string) => Promise<void>
}

/** Runs the step in which the workspace gets its folder. */
export function useFolderFlow({ hasWorkspace, hold, isFirst, onContinue }: FlowInput): FolderFlowControls {
  // isFirst counts at the first render alone; a later change of it does not reset the flow.
  const [flow, send] = useReducer(folderFlowStep, isFirst, initialFolderFlow)
  const [isBusy, setBusy] = useState(false)
  const [waitsForStart, setWaitsForStart] = useState(false)
  const [question, setQuestion] = useState<MakeChoice>()
  const offeredQuery = useQuery(rpcClient.workspaces.offered.queryOptions({ staleTime: Infinity }))
  const offered = offeredQuery.data
  const suggestion = useQuery({
    queryKey: ['setup-suggestion', offered?.inDocuments],
    // The query is disabled until offered is there, which is what makes the assertion hold. With
    // gcTime 0 the answer is dropped once unused, so a later visit checks the disk anew.
    queryFn: () => suggestIn(offered!.inDocuments),
    enabled: offered !== undefined,
    gcTime: 0,
  }).data

  /** Answers whether the way back was shown already. */
  async function refuse(path: string, reason: RefusalReason): Promise<void> {
    // The moving state ends first, whatever the reason, so that the note or refusal lands on a
    // page that can be used again.
    send({ type: 'moveEnded' })
    if (reason === 'unfinished') return send({ type: 'noted', note: 'unfinished' })
    // This match relies on suggestIn, which puts inDocuments as the path of a refused suggestion.
    // A folder the person picked elsewhere gets the plain refusal instead of the fallback.
    const isOffered = path === offered?.inDocuments
    if (!isOffered || (reason !== 'unwritable' && reason !== 'missing')) return showRefusal({ path, reason })
    // The home folder is checked like any pick, and its answer becomes the picked destination,
    // with a note that says why Documents was passed over.
    const { folder } = await rpcClient.workspaces.checkPick.call({ path: folderOf(offered.inHome) })
    send({ type: 'fellBack', note: reason === 'missing' ? 'noDocuments' : 'denied', picked: folder })
  }

  // The card shows at once what can be used, not first a place that can't.
  const fallBack = useEffectEvent((refused: Destination) => {
    // As an effect event this reads the latest flow without making the effect run again. A folder
    // already picked wins, so a late suggestion can't replace it.
    const step = destinationStep(refused, true)
    if (step.type !== 'refused' || flow.picked || (step.reason !== 'unwritable' && step.reason !== 'missing')) return
    void failing('Tesselwick couldn’t check that folder', () => refuse(refused.path, step.reason))
  })
  useEffect(() => {
    if (suggestion?.verdict.kind === 'refused') fallBack(suggestion)
  }, [suggestion])

  async function place(path: string, way: Way) {
    // Held before the call, since the call changes the facts that decide which step is on screen.
    hold()
    send({ type: 'moving', how: way.type })
    await failing(
      'Tesselwick couldn’t set up your folder',
      async () => {
        // Opening an existing workspace sends create as false; a move passes on its own create
        // flag.
        const placed = await rpcClient.workspaces.place.call({ create: way.type === 'move' && way.create, path })
        switch (placed.kind) {
          case 'placed':
            // The window loads afresh, so no “moveEnded” is needed. With “relaunching” the moving
            // state likewise stays until the app restarts.
            return location.reload()
          case 'relaunching':
            return undefined
          case 'on-next-launch':
            return setWaitsForStart(true)
          case 'refused':
            return refuse(path, placed.reason)
          case 'unreachable':
            toast.error('Tesselwick can’t read that folder right now', { description: LOST_WORDS[placed.reason].line })
            return send({ type: 'moveEnded' })
        }
      },
      () => send({ type: 'moveEnded' }),
    )
  }

  async function goTo(path: string, way: Way) {
    // Without a workspace there is nothing to move, so the folder is placed directly and the pause
    // below is skipped.
    if (!hasWorkspace) return place(path, way)
    hold()
    send({ type: 'moving', how: way.type })
    // Gives the moving page time to be drawn before the main process gets the request.
    await new Promise((resolve) => setTimeout(resolve, PAGE_SHOWN_MS))
    await failing(
      'Tesselwick couldn’t move your folder',
      async () => {
        if (way.type === 'open') {
          const { outcome } = await rpcClient.workspaces.open.call({ path })
          // “unsupported” goes on just like “relaunching”; the other outcomes keep the person on
          // this step.
          if (outcome === 'relaunching' || outcome === 'unsupported') return onContinue()
          if (outcome === 'canceled') toast.info('Your folder wasn’t opened', { description: STAYED_OPEN })
          else toast.error('Tesselwick can’t open that folder')
          return send({ type: 'moveEnded' })
        }
        const moved = await rpcClient.workspaces.move.call({ create: way.create, path })
        // Setup goes on even if the move waits for the next launch. The moving state is not ended
        // here.
        if (moved.kind === 'relaunching' || moved.kind === 'on-next-launch') return onContinue()
        if (moved.kind === 'refused') return refuse(path, moved.reason)
        if (moved.kind === 'canceled') toast.info('Your folder wasn’t moved', { description: STAYED_OPEN })
        // It has become a Tesselwick folder since it was picked.
        else toast.error('Tesselwick can’t use that folder', { description: 'Something has changed in it. Choose it again to see what.' })
        return send({ type: 'moveEnded' })
      },
      () => send({ type: 'moveEnded' }),
    )
  }

  async function busy(run: () => Promise<unknown>) {
    // A second press while a check or move runs is dropped, not queued.
    if (isBusy) return
    setBusy(true)
    // failing catches what run throws, so the line after it is reached on failure too and the
    // buttons don't stay locked.
    await failing('Tesselwick couldn’t check that folder', run)
    setBusy(false)
  }

  const take = (answer: { folder: Destination; itself?: Destination }, lost: boolean) => {
    const { folder, itself } = answer
    // Two candidates mean the person must decide, so nothing is sent to the flow until
    // answerQuestion is called. lost travels along in the question.
    if (itself) return setQuestion({ folder, itself, lost })
    if (folder.verdict.kind === 'refused') return showRefusal({ path: folder.path, reason: folder.verdict.reason })
    return send({ type: 'picked', destination: folder, lost })
  }

  const goOn = () =>
    void busy(async () => {
      const seen = flow.picked ?? suggestion
      // Joins a request already in flight instead of starting another. A failure is thrown, so
      // that busy reports it.
      const places = offered ?? (await offeredQuery.refetch({ cancelRefetch: false, throwOnError: true })).data
      if (!places) return undefined
      // Reached with nothing seen when the person presses on before the suggestion has loaded; the
      // folder is then checked here.
      const destination = seen ?? (await suggestIn(places.inDocuments))
      const step = destinationStep(destination, true)
      if (step.type === 'refused') return refuse(destination.path, step.reason)
      if (step.type === 'other-workspace') return undefined
      // Nobody has seen yet what is there already.
      if (!seen && step.type === 'open') return send({ type: 'suggestionSeen', destination })
      // An unseen folder that holds other files is shown as a pick first, so it takes another
      // press to use it.
      if (!seen && destination.contents === 'files') return take({ folder: destination }, false)
      return goTo(destination.path, step)
    })

  const pickFolder = ({ lost, opens }: { lost: boolean; opens: boolean }) =>
    void busy(async () => {
      const chosen = await rpcClient.utils.showFolderPicker.call(
        opens
          ? { buttonLabel: 'Open', message: 'Choose your Tesselwick folder' }
          : { buttonLabel: 'Choose', message: 'Choose where your Tesselwick folder goes' },
      )
      if (!chosen) return
      const answer = await rpcClient.workspaces.checkPick.call({ path: chosen.path })
      // Tested before take, so when opening, even a refused folder gets this message and not the
      // refusal.
      if (opens && answer.folder.verdict.kind !== 'workspace') {
        toast.info('That isn’t a Tesselwick folder', { description: 'Choose the folder that has your chats, or make a new one here.' })
        return
      }
      take(answer, lost)
    })

  return {
    flow,
    send,
    offered,
    suggestion,
    isBusy,
    waitsForStart,
    question,
    answerQuestion(destination) {
      // Answering without a destination leaves the flow as it was and just closes the question.
      if (destination) send({ type: 'picked', destination, lost: question?.lost ?? false })
      setQuestion(undefined)
    },
    goOn,
    pickFolder,
    // Goes to place directly, without the busy guard or the check for a workspace, and with create
    // false.
    placeAt: (path) => place(path, { type: 'open' }),
  }
}

/** The folder that the app would make among the person's documents, as it is now. */
async function suggestIn(inDocuments: string): Promise<Destination> {
  const { folder } = await rpcClient.workspaces.checkPick.call({ path: folderOf(inDocuments) })
  // Where there are no documents, the answer is about their folder.
  return folder.verdict.kind === 'refused' ? { ...folder, path: inDocuments } : folder
}

/**
 * Turns a thrown error into a toast and resolves either way. after runs on failure alone; on
 * success, run has to settle the flow itself.
 */
async function failing(title: string, run: () => Promise<unknown>, after?: () => void): Promise<void> {
  try {
    await run()
  } catch (cause) {
    toast.error(title, { cause, description: reasonOf(cause) || undefined })
    after?.()
  }
}
