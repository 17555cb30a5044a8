/*
 * Turns the outcome of replaying edits on a changed file into toasts. Several outcomes can occur
 * together, so kept, refused and position-matched edits are checked one after another. Lost edits
 * come last because that part returns early.
 */
import type { ReplayNotes } from '../../../../../shared/delimited-text/edits.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { tellLostWords } from '../../../../common/files/tell-lost-words.ts'

/** Tells the person what happened to their edits when another writer changed the file. */
export function reportNotes({ byPosition, keptYours, lost, lostWords, refused }: ReplayNotes): void {
  if (keptYours)
    toast.info('Kept your version', {
      id: 'table-kept-yours',
      description:
        keptYours === 1
          ? 'A cell you edited was also changed elsewhere, and your version was kept.'
          : `${keptYours} cells you edited were also changed elsewhere, and your versions were kept.`,
    })
  // Compared with undefined, so that a refused text still counts if it is empty. The toast has no
  // time limit, as its button is what gives access to that text.
  if (refused !== undefined)
    toast.info('Kept your version', {
      id: 'table-refused',
      duration: Infinity,
      description: 'Rows you changed were also changed elsewhere.',
      action: { label: 'Copy the other', onClick: () => void navigator.clipboard.writeText(refused) },
    })
  if (byPosition)
    toast.info('Your edits were matched by row and column', {
      id: 'table-by-position',
      description: 'The rows or columns you edited were changed elsewhere, so check that your edits are where you expect.',
    })
  if (!lost) return
  const title = 'Some edits were not applied'
  const reason = 'Rows you edited or deleted were removed or changed elsewhere before your change was saved.'
  // Without lost words there is nothing to hand back, so a plain toast is enough.
  if (!lostWords.length) return void toast.info(title, { id: 'table-lost', description: reason })
  tellLostWords(title, reason, lostWords.join('\n'))
}

/**
 * Uses one fixed text, however many cells stayed as they were.
 */
export function reportStayed(): void {
  toast.info('Some cells weren’t changed', {
    id: 'table-stayed',
    description: 'They’ve changed since, or can’t be told apart from identical rows.',
  })
}
