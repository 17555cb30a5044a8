import type { ReplayNotes } from '../../../lib/delimited-text/edits.ts'
import { toast } from '../../ui/toast/index.ts'

/** Tells what became of the person's edits when another writer's version came under them. */
export function reportNotes({ byPosition, keptYours, lost }: ReplayNotes): void {
  if (keptYours)
    toast.info('Kept your version', {
      id: 'table-kept-yours',
      description:
        keptYours === 1
          ? 'Tesselwick also changed a cell you edited, and your version was kept.'
          : `Tesselwick also changed ${keptYours} cells you edited, and your versions were kept.`,
    })
  if (byPosition)
    toast.info('Your edits were matched by row and column', {
      id: 'table-by-position',
      description: 'Tesselwick changed the rows or columns you edited, so check that your edits are where you expect.',
    })
  if (lost)
    toast.info('Some edits were not applied', {
      id: 'table-lost',
      description: 'Tesselwick removed or changed rows you edited or deleted before your change was saved.',
    })
}
