import { randomUUID } from 'node:crypto'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ExtensionQuestion, ExtensionQuestionNews } from '../../../../src/shared/browser/extensions.ts'
import { publisher } from '../../../base/publisher.ts'

/** Asks the person about extensions, one question at a time. Every window shows the dialog until one of them has the answer. */
export type ExtensionQuestions = {
  /** Returns whether the person agreed. No answer in time counts as no. */
  askWindows(question: Omit<ExtensionQuestion, 'askId'>): Promise<boolean>
  /** The first answer counts. */
  answerExtensionInstall(askId: string, allow: boolean): void
  /** Yields the open question to a window, then each new question and each answer. */
  installAsks(signal?: AbortSignal): AsyncGenerator<ExtensionQuestionNews, void, void>
}

const ANSWER_TIMEOUT_MS = 5 * 60_000

export function createExtensionQuestions(timeoutMs = ANSWER_TIMEOUT_MS): ExtensionQuestions {
  const open = new Map<string, { question: ExtensionQuestion; settle: (allow: boolean) => void }>()

  return {
    askWindows: (asked) =>
      inTurn('extension questions', async () => {
        const question = { ...asked, askId: randomUUID() }
        const { promise, resolve } = Promise.withResolvers<boolean>()
        open.set(question.askId, { question, settle: resolve })
        const timer = setTimeout(() => resolve(false), timeoutMs).unref()
        publisher.publish('browser.extension-install-asked', question)
        const allow = await promise
        clearTimeout(timer)
        open.delete(question.askId)
        publisher.publish('browser.extension-install-answered', { askId: question.askId })
        return allow
      }),
    answerExtensionInstall: (askId, allow) => open.get(askId)?.settle(allow),
    async *installAsks(signal) {
      const news: ExtensionQuestionNews[] = Array.from(open.values(), ({ question }) => ({ type: 'asked', question }))
      let wake = () => {}
      const tell = (item: ExtensionQuestionNews) => {
        news.push(item)
        wake()
      }
      const stops = [
        publisher.subscribe('browser.extension-install-asked', (question) => tell({ type: 'asked', question })),
        publisher.subscribe('browser.extension-install-answered', ({ askId }) => tell({ type: 'settled', askId })),
      ]
      const end = () => wake()
      signal?.addEventListener('abort', end, { once: true })
      try {
        while (!signal?.aborted) {
          const next = news.shift()
          if (next) yield next
          else await new Promise<void>((resolve) => (wake = resolve))
        }
      } finally {
        signal?.removeEventListener('abort', end)
        for (const stop of stops) stop()
      }
    },
  }
}
