import { tellAtStake, type AtStake, type EndingScope } from '../../../src/shared/at-stake-words.ts'
import { whatWouldBeLost } from '../../base/at-stake.ts'

/** What the person is about to do: the question, the word for doing it, and the button that does it. */
type Ending = { scope: EndingScope; message: string; doing: string; action: string }
export type EndingQuestion = { message: string; detail: string; action: string }

type Asking = {
  ask: (question: EndingQuestion) => Promise<boolean>
  /** Leads the person to a page that would have lost what they entered. */
  showPage: (page: NonNullable<AtStake['page']>) => void
}

/**
 * Asks the one question about everything that would be lost or stopped. Returns whether to go on, without a question if there is nothing.
 * Whoever doesn't go on because of a page is led to it.
 */
export async function askBeforeEnding({ action, doing, message, scope }: Ending, { ask, showPage }: Asking): Promise<boolean> {
  const atStake = await whatWouldBeLost(scope)
  const detail = tellAtStake(atStake, doing)
  if (detail === undefined || (await ask({ message, detail, action }))) return true
  const { page } = atStake.find(({ fate, page }) => fate === 'lost' && page) ?? {}
  if (page) showPage(page)
  return false
}
