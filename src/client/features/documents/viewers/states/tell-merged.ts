import { toast } from '../../../../kit/ui/toast/index.ts'

/** Tells the person that an agent or another program edited the same place, and that nothing was lost. */
export const tellMerged = (): string =>
  toast.info('Merged another edit with yours', {
    id: 'merged-edits',
    description: 'The lines you changed were also changed elsewhere, and both edits were kept.',
  })
