/*
 * Shows one memory and lets the person expand, edit or forget it. Forgetting is a request to the
 * workspace: the row keeps no state for it and disappears when its parent renders a list without
 * that memory. `handKeyboardOn` then moves the focus to a neighbouring row. A memory that can't be
 * read gets a notice in place of its text, and no menu.
 */
import { ORPCError } from '@orpc/client'
import { useContext, useState } from 'react'
import { useSetAtom } from 'jotai'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { Memory } from '../../../../../main/memories/memory.ts'
import { settingsModalAtom } from '../../../common/modals/settings-modal.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { askToDeleteForGood } from '../../../common/files/delete-for-good/ask-to-delete.ts'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../kit/ui/dropdown-menu.tsx'
import { MoreMenu } from '../../../kit/ui/more-menu.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import { handKeyboardOn } from '../hand-keyboard-on.ts'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'

/** Longer texts can be expanded. */
const SHORT_LENGTH = 280

/** A memory with its full text, and buttons to change or forget it. */
export function MemoryRow({ anchor, memory: { isUnread, name, path, text } }: { anchor: string; memory: Memory }) {
  const [isWhole, setWhole] = useState(false)
  // Shadows the global `window`. It may be missing, and then the menu has no "Edit" and no
  // separator.
  const window = useContext(WindowContext)
  const setSettings = useSetAtom(settingsModalAtom)
  // A text of exactly 280 characters is shown whole and without a button; from 281 on it is cut.
  const isLong = text.length > SHORT_LENGTH
  const edit = () => {
    // Settings is a modal, so it is closed before the file is opened behind it.
    setSettings(null)
    window?.openPath(path)
  }
  return (
    <div
      className="flex items-start gap-3 px-3.5 py-2.5 first:rounded-t-xl last:rounded-b-xl"
      ref={handKeyboardOn}
      {...settingAnchor(anchor)}
    >
      <div className="min-w-0 flex-1 wrap-anywhere">
        <div className="font-medium" dir="auto">
          {name}
        </div>
        <p className="whitespace-pre-line text-soft-foreground select-text" dir="auto">
          {isUnread ? 'Can’t be read right now. It isn’t forgotten.' : isLong && !isWhole ? `${startOfText(text, SHORT_LENGTH)}…` : text}
        </p>
        {isLong && (
          <button
            aria-expanded={isWhole}
            className="text-xs font-medium text-muted-foreground hover:text-foreground"
            onClick={() => setWhole(!isWhole)}
            type="button"
          >
            {isWhole ? 'Show less' : 'Show all'}
          </button>
        )}
      </div>
      {!isUnread && (
        <MoreMenu label={name}>
          {window && <DropdownMenuItem onSelect={edit}>Edit</DropdownMenuItem>}
          {window && <DropdownMenuSeparator />}
          <DropdownMenuItem onSelect={() => void forget(name)} variant="destructive">
            Forget
          </DropdownMenuItem>
        </MoreMenu>
      )}
    </div>
  )
}

/**
 * Handles its own failures with a toast or a question, which is why the menu can call it with
 * `void`.
 */
async function forget(name: string): Promise<void> {
  const { forget: forgetNamed, putBack } = rpcClient.workspace.memories
  // Runs only once the person has agreed to it in the dialog below.
  const forGood = async () => {
    await forgetNamed.call({ names: [name], forGood: true })
  }
  try {
    // The call returns the memories it removed. `undo` sends these same objects back, so it works
    // after the row is gone.
    const memories = await forgetNamed.call({ names: [name] })
    // The memory has already been forgotten elsewhere.
    if (!memories.length) return
    // Has its own `catch`, because by the time of a click the surrounding `try` has long been
    // left.
    const undo = () => void putBack.call({ memories }).catch((cause: unknown) => toast.error(`Couldn’t bring back “${name}”`, { cause }))
    toast(`Forgot “${name}”`, { action: { label: 'Undo', onClick: undo } })
  } catch (cause) {
    // This code means that the memory couldn't go to the trash, so the person is asked whether to
    // delete it for good. Other errors only show a toast.
    if (cause instanceof ORPCError && cause.code === 'NO_TRASH')
      return askToDeleteForGood({ names: [name], reason: cause.message, onDelete: forGood })
    toast.error(`Couldn’t forget “${name}”`, { cause })
  }
}
