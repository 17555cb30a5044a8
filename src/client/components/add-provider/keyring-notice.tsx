import { useEffect, useRef } from 'react'
import { Spinner } from '../ui/spinner.tsx'
import { WorkingButton } from '../working-button.tsx'
import { WordsWithCommands } from './words-with-commands.tsx'

type KeyringNoticeProps = { isAsking: boolean; onRetry: () => void; why: string }

/** Stands in the place of a key's field where this computer has nothing to lock the key up with. */
export function KeyringNotice({ isAsking, onRetry, why }: KeyringNoticeProps) {
  const notice = useRef<HTMLDivElement>(null)
  // In a low window it comes below the edge.
  useEffect(() => {
    // Browsers answer a promise to it, which React would take for the effect's end.
    notice.current?.scrollIntoView({ block: 'nearest' })
  }, [why])
  return (
    <div className="grid scroll-my-6 justify-items-start gap-3 rounded-xl bg-warning-soft p-3 text-sm" ref={notice} role="alert">
      <div className="w-full wrap-anywhere">
        <WordsWithCommands text={why} />
      </div>
      <p className="text-soft-foreground">A server on this computer, such as Ollama, needs no key: you can choose one above.</p>
      <WorkingButton isWorking={isAsking} onClick={onRetry} size="sm">
        {isAsking && <Spinner className="size-3.5" delay={0} />}
        Try again
      </WorkingButton>
    </div>
  )
}
