/*
 * Shows one connection as a list row whose second line tells its state, with a menu and a form for
 * changing it that unfolds below. The parent owns whether the row is open and turned off; the row
 * itself keeps the result of the latest test in `check`. Tests run through `checkOf`, started by a
 * link to the row or from the menu, while a saved form sets `check` directly. `stateLine` then
 * picks one message from the test, the switch, the catalog's problem and the configuration, in
 * that order.
 */
import { baseURLWithDefault, connectionName, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { useEffect, useRef, useState } from 'react'
import type { ShownProviderConfig } from '../../../../../main/providers/procedures.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { ChangeProviderForm } from '../add/change-provider-form.tsx'
import { refusalOf } from '../add/save-provider.ts'
import { DeleteWithProgressDialog } from '../../../common/base/delete-with-progress.tsx'
import { AIProviderIcon } from '../../../common/providers/ai-provider-icon.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../kit/ui/dropdown-menu.tsx'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'
import { MoreMenu } from '../../../kit/ui/more-menu.tsx'

/**
 * Undefined in place of a `Check` means that there is no test result to show, so `stateLine` falls
 * back to what else is known.
 */
type Check = { kind: 'asking' } | { kind: 'works' } | { kind: 'failed'; why: string }

type ProviderRowProps = {
  config: ShownProviderConfig
  /** Set if a link led the person to this row. Its connection is then tested at once. */
  isMarked: boolean
  isOff: boolean
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  onRemoved: () => void
  onSetEnabled: (enabled: boolean) => void
  /** Why the connection's models couldn't be read, if they couldn't. */
  problem?: string
}

/** One of the person's connections, with its status and actions. */
export function ProviderRow({ config, isMarked, isOff, isOpen, onOpenChange, onRemoved, onSetEnabled, problem }: ProviderRowProps) {
  // A marked row starts as asking, so its first render already says "Testing…" and the menu's test
  // item is disabled before the effect below has run.
  const [check, setCheck] = useState<Check | undefined>(isMarked ? { kind: 'asking' } : undefined)
  /** Set once the open form has tested the connection, because the form then shows the result itself. */
  const [isFormTelling, setFormTelling] = useState(false)
  const [isRemoving, setRemoving] = useState(false)
  const row = useRef<HTMLLIElement>(null)
  // Null while the connection is off, because "Turn on" then takes the place of the Edit button.
  const edit = useRef<HTMLButtonElement>(null)
  const name = connectionName(config)

  // The form makes the row taller when it opens. `nearest` scrolls no further than needed, and not
  // at all if the row is already in view.
  useEffect(() => {
    if (isOpen) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isOpen])

  // `checkOf` turns a refusal into a `failed` value, so this chain needs no catch of its own.
  useEffect(() => {
    if (isMarked) void checkOf(config.id).then(setCheck)
  }, [config.id, isMarked])
  const test = async () => {
    // Gives the status line back to the row, even if the open form was showing its own result.
    // Otherwise "Testing…" and the outcome would stay hidden.
    setFormTelling(false)
    setCheck({ kind: 'asking' })
    setCheck(await checkOf(config.id))
  }
  // Closing removes the form and the field that had the focus, so the focus goes back to the
  // button that opened it.
  const close = () => {
    onOpenChange(false)
    edit.current?.focus()
  }
  // While the open form tells the result, `check` and `problem` are both left out, so the same
  // refusal isn't shown twice. The line then falls back to "Turned off" or the place of the key or
  // server. Once the form is closed, both count again.
  const { isProblem, line } = stateLine({ config, isOff, ...(!(isOpen && isFormTelling) && { check, problem }) })
  return (
    <li className="grid gap-4 px-3.5 py-2.5" ref={row} {...settingAnchor(`provider:${config.id}`)}>
      <div className="flex min-h-9 items-center gap-3">
        <AIProviderIcon className="size-5 shrink-0" type={config.type} />
        {/* In a narrow window, the buttons move below the text. */}
        <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-2">
          <div className="min-w-0 flex-1 basis-36">
            <p className="truncate font-medium">{name}</p>
            <p className={cn('text-xs wrap-anywhere', isProblem ? 'text-warning-ink' : 'text-muted-foreground')} role="status">
              {line}
            </p>
          </div>
          <div className="flex shrink-0 items-center gap-3">
            {isOff ? (
              <Button onClick={() => onSetEnabled(true)} size="sm" type="button" variant="outline">
                Turn on
              </Button>
            ) : (
              <Button
                aria-expanded={isOpen}
                aria-label={`Edit ${name}`}
                onClick={() => {
                  // A form that is opened anew hasn't tested anything yet, so the row shows its
                  // known problem until `onAsk` is called.
                  setFormTelling(false)
                  onOpenChange(!isOpen)
                }}
                ref={edit}
                size="sm"
                type="button"
                variant="outline"
              >
                Edit
              </Button>
            )}
            <MoreMenu label={name} size="icon-sm">
              <DropdownMenuItem disabled={check?.kind === 'asking'} onClick={() => void test()}>
                Test connection
              </DropdownMenuItem>
              {!isOff && <DropdownMenuItem onClick={() => onSetEnabled(false)}>Turn off</DropdownMenuItem>}
              <DropdownMenuSeparator />
              <DropdownMenuItem onClick={() => setRemoving(true)} variant="destructive">
                Remove…
              </DropdownMenuItem>
            </MoreMenu>
          </div>
        </div>
      </div>
      {isOpen && !isOff && (
        <ChangeProviderForm
          config={config}
          onAsk={() => setFormTelling(true)}
          onCancel={close}
          onSaved={(isChecked) => {
            // A save without a check clears the old result, because that result was for the
            // earlier settings.
            setCheck(isChecked ? { kind: 'works' } : undefined)
            close()
          }}
        />
      )}
      <DeleteWithProgressDialog
        actionLabel="Remove"
        description={
          getProviderMetadata(config.type).requiresAPIKey
            ? 'Its key is deleted from this computer. Chats that use its models will need another one.'
            : 'Chats that use its models will need another one.'
        }
        onDelete={async () => {
          // Awaited first, so that a failed removal doesn't reach `onRemoved`, which moves the
          // focus away from the row.
          await rpcClient.providerConfig.remove.call({ id: config.id })
          onRemoved()
        }}
        onOpenChange={setRemoving}
        open={isRemoving}
        title={`Remove ${name}?`}
      />
    </li>
  )
}

/**
 * Has the server verify the saved connection. Success is the call returning at all; a rejection
 * becomes a `failed` value with the message from `refusalOf`.
 */
async function checkOf(id: AIProviderConfigId): Promise<Check> {
  try {
    await rpcClient.providerConfig.verify.call({ id })
    return { kind: 'works' }
  } catch (error) {
    return { kind: 'failed', why: refusalOf(error).message }
  }
}

/** The latest known status of the connection. */
function stateLine({ check, config, isOff, problem }: { check?: Check; config: ShownProviderConfig; isOff: boolean; problem?: string }) {
  // The order is the priority. A test result comes before "Turned off", so testing a connection
  // that is off still shows its outcome, and a successful test hides an older problem from the
  // catalog.
  if (check?.kind === 'asking') return { line: 'Testing…' }
  if (check?.kind === 'failed') return { line: check.why, isProblem: true }
  if (check?.kind === 'works') return { line: 'It works' }
  if (isOff) return { line: 'Turned off' }
  if (problem) return { line: problem, isProblem: true }
  const { name, requiresAPIKey } = getProviderMetadata(config.type)
  // A provider that needs a key but has no base URL of its own shows where the key is. Others show
  // the address in use, which is the default one if none is set.
  const place = requiresAPIKey && !config.baseURL ? 'Your key is saved on this computer' : baseURLWithDefault(config)
  // The provider's name is added only if the title doesn't already say it. A connection titled
  // "Work" for a provider named "OpenAI" gives "OpenAI · Your key is saved on this computer".
  return { line: connectionName(config) === name ? place : `${name} · ${place}` }
}
