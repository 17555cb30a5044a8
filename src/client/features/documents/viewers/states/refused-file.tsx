import { Lock } from 'lucide-react'
import type { FileRefusal } from './file-answer.ts'

const REFUSED: Readonly<Record<FileRefusal, { title: string; advice: string }>> = {
  account: { title: 'You don’t have permission to open this file', advice: 'Ask whoever manages this computer for access.' },
  system: {
    title: 'Your system doesn’t let Tesselwick open this file',
    advice: 'Give Tesselwick access to its folder, then open it again.',
  },
}

/** Stands in for a file that can't be read. Says which permission is missing and where to grant it. */
export function RefusedFile({ name, reason }: { name: string; reason: FileRefusal }) {
  const { advice, title } = REFUSED[reason]
  return (
    <div className="m-auto grid max-w-80 justify-items-center gap-3 p-6 text-center text-sm text-pretty">
      <span className="grid size-11 place-items-center rounded-xl bg-muted text-muted-foreground">
        <Lock absoluteStrokeWidth size={20} strokeWidth={1.5} />
      </span>
      <div>
        <p className="font-medium">{title}</p>
        <p className="mt-1 wrap-anywhere text-muted-foreground">{`“${name}” stays closed. ${advice}`}</p>
      </div>
    </div>
  )
}
