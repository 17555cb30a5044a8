import { useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useReducer, useState } from 'react'
import { folderOf } from '../../../../../shared/host-path.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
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

/** Time for the page to appear before the main process gets busy. */
const PAGE_SHOWN_MS = 350

type Offered = { inDocuments: string; inHome: string }
type Way = Extract<DestinationStep, { type: 'move' | 'open' }>
/** A chosen folder that contains other files, and the folder that would be created in it. */
type MakeChoice = { folder: Destination; itself: Destination; lost: boolean }

/** A chosen folder that may be a known workspace, moved there, or a copy of it. */
type OriginChoice = { name: string; path: string }

type FlowInput = { hasWorkspace: boolean; isFirst: boolean; hold: () => void; onContinue: () => void }

export type FolderFlowControls = {
  flow: FolderFlow
  send: (event: FolderFlowEvent) => void
  offered: Offered | undefined
  suggestion: Destination | undefined
  isBusy: boolean
  /** Set once the folder is chosen and the person has to restart the app themselves. */
  waitsForStart: boolean
  question: MakeChoice | undefined
  /** Answers the question with the folder to use. Without one, nothing is chosen. */
  answerQuestion: (destination?: Destination) => void
  originQuestion: OriginChoice | undefined
  /** Opens that folder. Without an answer, nothing is opened. */
  answerOrigin: (isMoved?: boolean) => void
  goOn: () => void
  pickFolder: (purpose: { lost: boolean; opens: boolean }) => void
  /** Chooses a folder in which the app found the lost workspace, or a copy of it. */
  takeFound: (path: string) => void
  /** Opens a lost workspace from the given path. */
  placeAt: (path: string) => Promise<void>
}

/** Runs the step that sets the workspace's folder. */
export function useFolderFlow({ hasWorkspace, hold, isFirst, onContinue }: FlowInput): FolderFlowControls {
  const [flow, send] = useReducer(folderFlowStep, isFirst, initialFolderFlow)
  const [isBusy, setBusy] = useState(false)
  const [waitsForStart, setWaitsForStart] = useState(false)
  const [question, setQuestion] = useState<MakeChoice>()
  const [originQuestion, setOriginQuestion] = useState<OriginChoice>()
  const offeredQuery = useQuery(rpcClient.workspaces.offered.queryOptions({ staleTime: Infinity }))
  const offered = offeredQuery.data
  const suggestion = useQuery({
    queryKey: ['setup-suggestion', offered?.inDocuments],
    queryFn: () => suggestIn(offered!.inDocuments),
    enabled: offered !== undefined,
    gcTime: 0,
  }).data

  /** Says why a folder can't be used. If the suggested folder is the problem, suggests one in the home folder instead. */
  async function refuse(path: string, reason: RefusalReason): Promise<void> {
    send({ type: 'moveEnded' })
    if (reason === 'unfinished') return send({ type: 'noted', note: 'unfinished' })
    const isOffered = path === offered?.inDocuments
    if (!isOffered || (reason !== 'unwritable' && reason !== 'missing')) return showRefusal({ path, reason })
    const { folder } = await rpcClient.workspaces.checkPick.call({ path: folderOf(offered.inHome) })
    send({ type: 'fellBack', note: reason === 'missing' ? 'noDocuments' : 'denied', picked: folder })
  }

  // Replace an unusable suggestion at once, so that the card never shows it.
  const fallBack = useEffectEvent((refused: Destination) => {
    const step = destinationStep(refused, true)
    if (step.type !== 'refused' || flow.picked || (step.reason !== 'unwritable' && step.reason !== 'missing')) return
    void failing('Tesselwick couldn’t check that folder', () => refuse(refused.path, step.reason))
  })
  useEffect(() => {
    if (suggestion?.verdict.kind === 'refused') fallBack(suggestion)
  }, [suggestion, flow.picked])

  async function place(path: string, way: Way) {
    hold()
    send({ type: 'moving', how: way.type })
    await failing(
      'Tesselwick couldn’t set up your folder',
      async () => {
        const placed = await rpcClient.workspaces.place.call({
          create: way.type === 'move' && way.create,
          isMoved: way.type === 'open' && way.isMoved,
          path,
        })
        switch (placed.kind) {
          case 'placed':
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
    if (!hasWorkspace) return place(path, way)
    hold()
    send({ type: 'moving', how: way.type })
    await new Promise((resolve) => setTimeout(resolve, PAGE_SHOWN_MS))
    await failing(
      'Tesselwick couldn’t move your folder',
      async () => {
        if (way.type === 'open') {
          const { outcome } = await rpcClient.workspaces.open.call({ isMoved: way.isMoved, path })
          if (outcome === 'relaunching' || outcome === 'unsupported') return onContinue()
          if (outcome === 'canceled') toast.info('Your folder wasn’t opened', { description: STAYED_OPEN })
          else toast.error('Tesselwick can’t open that folder')
          return send({ type: 'moveEnded' })
        }
        const moved = await rpcClient.workspaces.move.call({ create: way.create, path })
        if (moved.kind === 'relaunching' || moved.kind === 'on-next-launch') return onContinue()
        if (moved.kind === 'refused') return refuse(path, moved.reason)
        if (moved.kind === 'canceled') toast.info('Your folder wasn’t moved', { description: STAYED_OPEN })
        // Another program has turned it into a Tesselwick folder since it was chosen.
        else toast.error('Tesselwick can’t use that folder', { description: 'Something has changed in it. Choose it again to see what.' })
        return send({ type: 'moveEnded' })
      },
      () => send({ type: 'moveEnded' }),
    )
  }

  async function busy(run: () => Promise<unknown>) {
    if (isBusy) return
    setBusy(true)
    await failing('Tesselwick couldn’t check that folder', run)
    setBusy(false)
  }

  const take = (answer: { folder: Destination; itself?: Destination }, lost: boolean) => {
    const { folder, itself } = answer
    if (itself) return setQuestion({ folder, itself, lost })
    if (folder.verdict.kind === 'refused') return showRefusal({ path: folder.path, reason: folder.verdict.reason })
    return send({ type: 'picked', destination: folder, lost })
  }

  const goOn = () =>
    void busy(async () => {
      const seen = flow.picked ?? suggestion
      const places = offered ?? (await offeredQuery.refetch({ cancelRefetch: false, throwOnError: true })).data
      if (!places) return undefined
      const destination = seen ?? (await suggestIn(places.inDocuments))
      const step = destinationStep(destination, true)
      if (step.type === 'refused') return refuse(destination.path, step.reason)
      if (step.type === 'other-workspace') return undefined
      // The person hasn't seen yet that the folder already contains something.
      if (!seen && step.type === 'open') return send({ type: 'suggestionSeen', destination })
      if (!seen && destination.contents === 'files') return take({ folder: destination }, false)
      const { path, verdict } = destination
      if (verdict.kind === 'workspace' && verdict.mayBeMoved) return setOriginQuestion({ name: verdict.name, path })
      return goTo(path, step)
    })

  const pickFolder = ({ lost, opens }: { lost: boolean; opens: boolean }) =>
    void failing('Tesselwick couldn’t check that folder', async () => {
      const chosen = await rpcClient.utils.showFolderPicker.call(
        opens
          ? { buttonLabel: 'Open', message: 'Choose your Tesselwick folder' }
          : { buttonLabel: 'Choose', message: 'Choose where your Tesselwick folder goes' },
      )
      if (!chosen) return
      const answer = await rpcClient.workspaces.checkPick.call({ path: chosen.path })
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
      if (destination) send({ type: 'picked', destination, lost: question?.lost ?? false })
      setQuestion(undefined)
    },
    originQuestion,
    answerOrigin(isMoved) {
      setOriginQuestion(undefined)
      if (originQuestion && isMoved !== undefined) void busy(() => goTo(originQuestion.path, { type: 'open', isMoved }))
    },
    goOn,
    pickFolder,
    takeFound: (path) => void busy(async () => take(await rpcClient.workspaces.checkPick.call({ path }), true)),
    placeAt: (path) => place(path, { type: 'open' }),
  }
}

/** Checks the folder that the app would create among the person's documents. */
async function suggestIn(inDocuments: string): Promise<Destination> {
  const { folder } = await rpcClient.workspaces.checkPick.call({ path: folderOf(inDocuments) })
  // If the documents folder is refused, the answer is about that folder, so put the suggested path back.
  return folder.verdict.kind === 'refused' ? { ...folder, path: inDocuments } : folder
}

async function failing(title: string, run: () => Promise<unknown>, after?: () => void): Promise<void> {
  try {
    await run()
  } catch (cause) {
    toast.error(title, { cause, description: reasonOf(cause) || undefined })
    after?.()
  }
}
