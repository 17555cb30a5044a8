import { tellAtStake, type EndingScope } from '../../../src/shared/at-stake-words.ts'
import { whatWouldBeLost } from '../../base/at-stake.ts'

/** What the person is about to do: the question, the word for doing it, and the button that does it. */
type Ending = { scope: EndingScope; message: string; doing: string; action: string }
export type EndingQuestion = { message: string; detail: string; action: string }

/** Asks the one question about everything that would be lost or stopped. Returns whether to go on, without a question if there is nothing. */
export async function askBeforeEnding(
  { action, doing, message, scope }: Ending,
  ask: (question: EndingQuestion) => Promise<boolean>,
): Promise<boolean> {
  const detail = tellAtStake(await whatWouldBeLost(scope), doing)
  return detail === undefined || ask({ message, detail, action })
}
