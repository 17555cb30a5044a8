import { SETUP_STEPS } from '@tesselwick/shared/setup.ts'
import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { answerSetup, backInSetup, finishSetup, setupState } from './setup.ts'

const ofStep = procedure.input(z.object({ step: z.enum(SETUP_STEPS) }))

/** First-run setup. Windows draw it over the app while its state names a step. */
export const setup = {
  live: {
    state: procedure.handler(({ signal }) =>
      distinct(liveRead({ changes: [(onChange) => publisher.subscribe('setup.updated', onChange)], read: setupState, signal })),
    ),
  },
  answer: ofStep.handler(({ input }) => answerSetup(input.step)),
  /** Goes back from `step`. The state then says which step is shown. */
  back: ofStep.handler(({ input }) => backInSetup(input.step)),
  finish: procedure.handler(finishSetup),
}
