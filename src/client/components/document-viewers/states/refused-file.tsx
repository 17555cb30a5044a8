/*
 * Turns the reason for a refusal, as `fileAnswerOf` reads it from a 403 answer, into a card with a
 * title and advice.
 */
import { Lock } from 'lucide-react'
import type { FileRefusal } from './file-answer.ts'

/**
 * Keyed by the whole of `FileRefusal`, so that a reason added there does not compile until it has
 * its words here.
 */
const REFUSED: Readonly<Record<FileRefusal, { title: string; advice: string }>> = {
  account: { title: 'Your account may not open this file', advice: 'Whoever looks after this computer can let you in.' },
  system: { title: 'The system keeps Tesselwick out of this file', advice: 'Let Tesselwick into its folder, then open it again.' },
}

/** In place of a file that can't be read: whose right is missing, and who gives it. */
export function RefusedFile({ name, reason }: { name: string; reason: FileRefusal }) {
  const { advice, title } = REFUSED[reason]
  // For `a.pdf` and "account", the lower line reads: “a.pdf” stays closed. Whoever looks after
  // this computer can let you in.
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
