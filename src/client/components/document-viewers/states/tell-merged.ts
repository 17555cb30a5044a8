import { toast } from '../../ui/toast/index.ts'

/** Says that an agent wrote where the person did, and that nothing is lost. */
export const tellMerged = (): string =>
  toast.info('Merged the agent’s edit with yours', {
    id: 'merged-edits',
    description: 'You and the agent changed the same lines, and both edits were kept.',
  })
