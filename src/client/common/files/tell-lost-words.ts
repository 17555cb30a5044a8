import { writeToClipboard } from '../../kit/data-grid/cell-menu.tsx'
import { toast } from '../../kit/ui/toast/index.ts'

const MOST_SHOWN = 200

/** These words exist nowhere else, so their notice stays until the person dismisses it or copies them. */
export function tellLostWords(title: string, reason: string, words: string): void {
  const shown = words.length > MOST_SHOWN ? `${words.slice(0, MOST_SHOWN)}…` : words
  const id = toast.info(title, {
    description: `${reason} You wrote: “${shown}”`,
    duration: Infinity,
    action: {
      label: 'Copy',
      onClick(event) {
        event.preventDefault()
        void writeToClipboard(words).then(
          () => toast.dismiss(id),
          () => {},
        )
      },
    },
  })
}
