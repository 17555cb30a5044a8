import { useId, useState, type SubmitEvent } from 'react'
import { typographic } from '../../../kit/tools/typographic.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { CopyButton } from '../../../kit/ui/copy-button.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'

/**
 * For signing in to Claude on another device: shows the address of the sign-in page, and a field for the code that this page ends with.
 * `link` is undefined while a new one is created after Claude refused a code.
 */
export function ClaudeSignInCode({ link = '' }: { link: string | undefined }) {
  const field = useId()
  const [code, setCode] = useState('')
  const [isSending, setSending] = useState(false)
  const [refusal, setRefusal] = useState<string>()
  const submit = async (event: SubmitEvent) => {
    event.preventDefault()
    if (!code.trim()) return
    setSending(true)
    try {
      const { error } = await rpcClient.claudeAccount.submitCode.call({ code: code.trim() })
      setRefusal(error && typographic(error))
      // Clear the field, or the next code would be pasted after this one.
      if (error) setCode('')
    } catch {
      setRefusal('Couldn’t submit the code. Try again.')
    }
    setSending(false)
  }
  return (
    <form className="grid w-full gap-1.5 text-xs" onSubmit={(event) => void submit(event)}>
      <div className="flex items-center justify-between gap-2">
        <label className="text-muted-foreground" htmlFor={field}>
          Signing in on another device? Paste the code from there.
        </label>
        <CopyButton
          disabled={!link}
          iconSize={14}
          label="Copy link"
          onCopy={() => navigator.clipboard.writeText(link)}
          size="icon-sm"
          tooltip="Copy link"
        />
      </div>
      <div className="flex gap-2">
        <Input
          aria-describedby={refusal && `${field}-refusal`}
          aria-invalid={refusal !== undefined}
          autoComplete="off"
          className="h-8"
          id={field}
          onChange={({ target }) => {
            setCode(target.value)
            setRefusal(undefined)
          }}
          placeholder="Code"
          spellCheck={false}
          value={code}
        />
        <Button disabled={!code.trim() || isSending} size="sm" type="submit" variant="outline">
          {isSending && <Spinner className="size-3.5" delay={0} />}
          Use code
        </Button>
      </div>
      {refusal && (
        <p className="text-destructive-ink" id={`${field}-refusal`} role="alert">
          {refusal}
        </p>
      )}
    </form>
  )
}
