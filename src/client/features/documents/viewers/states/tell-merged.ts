import { toast } from '../../../../kit/ui/toast/index.ts'

/** Tells the person that an agent edited the same place, and that nothing was lost. */
export const tellMerged = (): string =>
  toast.info('Merged the agent’s edit with yours', {
    id: 'merged-edits',
    description: 'You and the agent changed the same lines, and both edits were kept.',
  })
