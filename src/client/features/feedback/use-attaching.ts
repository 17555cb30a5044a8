import { getDefaultStore } from 'jotai'
import { useEffect, useEffectEvent, useState } from 'react'
import type { Capture } from '../../../shared/captures.ts'
import {
  changeFeedback,
  chatOfDraft,
  feedbackDraftAtom,
  type AttachedImage,
  type FeedbackDraft,
} from '../../common/problem-reports/draft.ts'
import { offerCaptures, offerImages, type OfferedImages } from '../../common/problem-reports/images.ts'

/** Pictures are offered one after the other, so that each offer knows how many there are. */
let lastOffer: Promise<unknown> = Promise.resolve()
/** Captures being read. They stay pending in their draft until then, even if the dialog closes first. */
const beingRead = new WeakSet<Capture>()

/** Attaches pictures to a draft, including those that its request brings. `problems` says which were left out the last time. */
export function useAttaching(draft: FeedbackDraft) {
  const { id, pendingCaptures } = draft
  const [problems, setProblems] = useState<readonly string[]>([])
  const [reading, setReading] = useState(0)

  async function attach(offer: (already: number) => Promise<OfferedImages>) {
    const offered = lastOffer.then(() => {
      const now = getDefaultStore().get(feedbackDraftAtom)
      return offer(now?.id === id ? now.images.length : 0)
    })
    const added = offered.then(({ images, problems: leftOut }) => {
      changeFeedback(id, (now) => withImages(now, images))
      setProblems(leftOut)
    })
    lastOffer = added.catch(() => {})
    await added.catch((cause: unknown) => setProblems([cause instanceof Error ? cause.message : 'The image couldn’t be read']))
  }
  async function add(offer: (already: number) => Promise<OfferedImages>) {
    setReading((count) => count + 1)
    await attach(offer)
    setReading((count) => count - 1)
  }

  const takePending = useEffectEvent(async () => {
    const taken = pendingCaptures.filter((capture) => !beingRead.has(capture))
    if (!taken.length) return
    for (const capture of taken) beingRead.add(capture)
    await attach((already) => offerCaptures(already, taken))
    changeFeedback(id, (now) => ({ pendingCaptures: now.pendingCaptures.filter((capture) => !taken.includes(capture)) }))
    for (const capture of taken) beingRead.delete(capture)
  })
  useEffect(() => void takePending(), [pendingCaptures])

  return {
    addCapture: (capture: Capture) => void add((already) => offerCaptures(already, [capture])),
    addImages: (files: readonly File[]) => void add((already) => offerImages(already, files)),
    isReading: reading > 0 || pendingCaptures.length > 0,
    problems,
    remove: (image: AttachedImage) => {
      changeFeedback(id, (now) => withoutImage(now, image))
      setProblems([])
    },
  }
}

const chatTakenIn = (images: readonly AttachedImage[]) => images.find(({ capture }) => capture?.meta?.chatId)?.capture?.meta?.chatId

/** If nothing else tells which chat the feedback is about, a capture does. */
const withImages = (draft: FeedbackDraft, added: readonly AttachedImage[]): Partial<FeedbackDraft> => ({
  images: [...draft.images, ...added],
  captureChat: chatOfDraft(draft) === undefined ? chatTakenIn(added) : draft.captureChat,
})

function withoutImage(draft: FeedbackDraft, { id }: Pick<AttachedImage, 'id'>): Partial<FeedbackDraft> {
  const images = draft.images.filter((image) => image.id !== id)
  const showsChat = images.some(({ capture }) => capture?.meta?.chatId === draft.captureChat)
  return { images, captureChat: showsChat ? draft.captureChat : undefined }
}
