import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { HeldText } from '../../page/guest-news.ts'
import type { GuestDialog, GuestState } from '../../types/guests.ts'
import type { HeldGuest } from './held-guest.ts'

/** How soon after a form is sent its request follows. */
const SENT_WITHIN_MS = 1000
/** A page that hangs closes without asking. */
const ANSWERED_WITHIN_MS = 2000
const QUESTION: GuestDialog = { kind: 'beforeunload', message: '', text: '' }
const SEND_AGAIN: GuestDialog = { kind: 'sendAgain', message: '', text: '' }

type Page = { state: () => GuestState; change: (part: Partial<GuestState>) => void }

/**
 * Asks the person before they leave a page that may hold what they entered and wants to be asked about. In a guest, the browser only
 * reports the page's wish, and leaves.
 */
export function createLeaving({ news, parts, session, targetId }: HeldGuest, { change, state }: Page) {
  /** The person has done something in this document since they last agreed to leave it. */
  let isUsed = false
  /** An agent did the last thing in the page. The person isn't asked about it: the page stays if it holds what they entered. */
  let isAgents = false
  /** An agent has entered something in this document, so that may be why the page wants to stay. */
  let hasAgentsEntries = false
  /** How much text of the person's that isn't sent the frames hold. */
  const texts = new Map<string, HeldText>()
  /** When the page last sent a form. */
  let sentAt = -Infinity
  /** The frame that is navigating away from a page that wants to stay. */
  let onWay: string | undefined
  let question: { answer: (isLeft: boolean) => void; dialog: GuestDialog; isOnWay: boolean } | undefined
  let tellAsked = Promise.withResolvers<void>()

  function answer(isAccepted: boolean) {
    const answered = question
    question = undefined
    if (!answered) return
    change({ dialog: undefined })
    answered.answer(isAccepted)
  }
  async function ask({ dialog = QUESTION, isOnWay = false } = {}): Promise<boolean> {
    answer(false)
    const { promise, resolve } = Promise.withResolvers<boolean>()
    question = { answer: resolve, dialog, isOnWay }
    change({ dialog })
    tellAsked.resolve()
    tellAsked = Promise.withResolvers()
    const isLeft = await promise
    if (isLeft) isUsed = false
    return isLeft
  }

  session.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
    if (type !== 'beforeunload') return
    answer(false)
    onWay = isUsed ? frameId : undefined
  })
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    isUsed = false
    hasAgentsEntries = false
    onWay = undefined
    texts.clear()
    answer(false)
  })

  // The page runs on while the question is open, and may have opened another dialog.
  session.on('Page.javascriptDialogClosed', () => question && change({ dialog: question.dialog }))
  // The load was stopped or replaced, or its address was for another app, such as `mailto:`.
  news.subscribe('finished', () => {
    onWay = undefined
    if (question?.isOnWay) answer(false)
  })
  for (const end of ['crashed', 'gone'] as const) news.subscribe(end, () => answer(false))

  /** Whether one of these frames answers yes. A frame that hangs doesn't hold up the others. */
  async function isSo(
    what: 'hasWorker' | 'holdsEntries' | 'holdsTheirText' | 'isInTheirText' | 'isWriting' | 'wantsToStay',
    isAsked = (_frame: string) => true,
  ): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const asked = Array.from(parts.values()).flatMap(({ session: to, worlds }) =>
      Array.from(worlds)
        .filter(([, frame]) => isAsked(frame))
        .map(([contextId]) =>
          to.send('Runtime.evaluate', { expression: `tesselwickGuest.${what}()`, contextId }).then(
            ({ result }) => result.value === true && resolve(true),
            () => {}, // The frame no longer exists.
          ),
        ),
    )
    void Promise.all(asked).then(() => resolve(false))
    return withinTimeout(promise, ANSWERED_WITHIN_MS, () => false)
  }
  const ofPerson = async (what: Parameters<typeof isSo>[0]) => isUsed && !state().isCrashed && (await isSo(what))
  const holdsEntries = ({ isForAgent = false } = {}) => ofPerson(isForAgent && hasAgentsEntries ? 'holdsTheirText' : 'holdsEntries')
  const hasWorker = () => isSo('hasWorker', (frame) => frame === targetId)

  /** The page's frames come and go without a word about their text. */
  const hasText = (...amounts: HeldText[]) =>
    Array.from(parts.values()).some(({ worlds }) =>
      Array.from(worlds.values()).some((frame) => amounts.includes(texts.get(frame) ?? 'none')),
    )
  /** Whether an agent must respect that the page wants to stay. */
  const staysForPerson = () => isUsed && (!hasAgentsEntries || hasText('short', 'long'))

  return {
    /** Letters lead nowhere. So if an agent's click is about to leave the page, that is still its doing. */
    usedByPerson({ isLetter }: { isLetter: boolean }) {
      isUsed = true
      if (!isLetter) isAgents = false
    },
    /** The person navigates through the app. */
    byPerson: () => void (isAgents = false),
    /** Whether the app may leave the page. Another site may also have a service worker, which this page can't know about. */
    async maySetOut(canBeAsked: boolean, isForOtherSite: boolean): Promise<boolean> {
      if (!canBeAsked || !isUsed || isAgents || !(isForOtherSite || (await hasWorker()))) return true
      return !(await isSo('wantsToStay')) || ask()
    },
    /** The page itself was navigating, and our script in it has stopped that. */
    async calledOff(goOn: () => Promise<unknown>) {
      if (isAgents && staysForPerson()) news.publish('kept', undefined)
      else if (isAgents || !isUsed || (await ask())) await goOn()
    },
    byAgent: () => void (isAgents = true),
    hearText(frame: string, { held, isSending }: { held: HeldText; isSending: boolean }) {
      texts.set(frame, held)
      if (isSending) sentAt = Date.now()
    },
    /** Something was entered that the person didn't type. They may have chosen it with the mouse. */
    hearEntry: () => void (hasAgentsEntries ||= isAgents),
    answer,
    /** Settles once the person is asked the next time. */
    asked: () => tellAsked.promise,
    /** Whether a frame may load the document that it is navigating to. */
    async mayGo(frame: string): Promise<boolean | 'download'> {
      const wantsToStay = onWay !== undefined && (frame === targetId || frame === onWay)
      if (isAgents) {
        const isSending = Date.now() - sentAt < SENT_WITHIN_MS
        const isLost = (wantsToStay && !isSending && staysForPerson()) || (frame === targetId && isUsed && hasText('long'))
        return isLost ? 'download' : true
      }
      if (!wantsToStay) return true
      onWay = undefined
      return ask({ isOnWay: true })
    },
    holdsEntries,
    isWriting: () => ofPerson('isWriting'),
    isInTheirText: () => ofPerson('isInTheirText'),
    /** Whether the form that led to a page may be sent once more, because the page is loaded again. Only the person may decide that. */
    maySendAgain: async () => !isAgents && (await ask({ dialog: SEND_AGAIN, isOnWay: true })),
    /** Whether something else may take the page's place. Asks the person if the page may hold what they entered. */
    mayLeave: async () => !question && (!(await holdsEntries()) || ask()),
    /** Whether the page may be closed. If not, asks the person, and calls `closes` once they agree. */
    async mayClose(closes: () => void): Promise<boolean> {
      // Closing a page that is already asking counts as an answer.
      if (question || !(await holdsEntries())) return true
      void ask().then((isLeft) => isLeft && closes())
      return false
    },
  }
}
