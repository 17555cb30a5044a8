/*
 * Sends a feedback draft, joined with what the person described, to be saved through one RPC
 * mutation. The component that uses the hook calls `save` and then reads the busy flag, the saved
 * path and a ready-worded problem from the same mutation. The draft is closed off only once a
 * result has come back, so a failed call leaves it as it was.
 */
import { useMutation } from '@tanstack/react-query'
import { changeFeedback, type FeedbackDraft } from '../../../lib/problem-reports/draft.ts'
import { feedbackOf, type Described } from '../../../lib/problem-reports/send-feedback.ts'
import { forgetUnsentFeedback } from '../../../lib/problem-reports/unsent.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { reasonOf } from '../../../rpc/reason-of.ts'

/** Saves feedback where the person wants it, for them to pass on. Nothing happens when they think better of it. */
export function useSaveFeedback() {
  const { data, error, isPending, mutate } = useMutation({
    mutationFn: async ({ described, draft }: { described: Described; draft: FeedbackDraft }) => {
      const saved = await rpcClient.problems.saveFeedback.call(await feedbackOf(draft, described))
      // An empty answer still counts as success: `path` stays undefined, no problem is shown, and
      // the draft is neither finished nor forgotten.
      if (!saved) return undefined
      changeFeedback(draft.id, () => ({ finished: true }))
      forgetUnsentFeedback(draft)
      return saved
    },
  })
  return {
    save: (draft: FeedbackDraft, described: Described) => mutate({ described, draft }),
    isSaving: isPending,
    path: data?.path,
    problem: error && `Couldn’t save your feedback. ${reasonOf(error)}`.trim(),
  }
}
