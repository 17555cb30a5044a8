import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { z } from 'zod'
import { frameIdsOf } from '../../../guests/frame-ids.ts'
import type { GuestRecord } from '../../../guests/registry.ts'

/** A page that doesn't answer in time may contain unsaved input. */
const FRAME_TIMEOUT_MS = 1000

const WorldSchema = z.object({ executionContextId: z.number() })
const AnswerSchema = z.object({ result: z.object({ value: z.unknown() }) })

/** Whether any frame of the page contains something that the person typed and hasn't sent. */
export async function hasUnsavedInput({ contents, documents }: Pick<GuestRecord, 'contents' | 'documents'>): Promise<boolean> {
  const ask = (part?: string) => withinTimeout(partHasUnsavedInput(contents, part), FRAME_TIMEOUT_MS, () => true)
  if (await ask().catch(() => true)) return true
  // Frames of other sites have a process of their own. Frames that have gone, or that share the page's process, don't answer separately.
  for (const frame of documents.keys()) if (frame !== contents.targetId && (await ask(frame).catch(() => false))) return true
  return false
}

async function partHasUnsavedInput(guest: Guest, part: string | undefined): Promise<boolean> {
  for (const frameId of await frameIdsOf(guest, part)) if (await frameHasUnsavedInput(guest, frameId, part).catch(() => true)) return true
  return false
}

async function frameHasUnsavedInput(guest: Guest, frameId: string, part: string | undefined): Promise<boolean> {
  // Runs isolated from the page's own scripts, which could falsify the result.
  const { executionContextId: contextId } = WorldSchema.parse(await guest.command('Page.createIsolatedWorld', { frameId }, part))
  const expression = `(${holdsInput.toString()})()`
  const { result } = AnswerSchema.parse(await guest.command('Runtime.evaluate', { contextId, expression, returnByValue: true }, part))
  return result.value !== false
}

/** Runs in the frame. Injected as text, so it can't use anything outside itself. */
function holdsInput(): boolean {
  // If the person hasn't clicked or typed in the frame, everything in it comes from the page.
  if (!navigator.userActivation.hasBeenActive) return false
  return Array.from(document.querySelectorAll('input, textarea, select, [contenteditable]'), (field) => {
    if (field instanceof HTMLInputElement) {
      if (/^(?:hidden|submit|button|reset|image)$/.test(field.type)) return false
      return field.value !== field.defaultValue || field.checked !== field.defaultChecked
    }
    if (field instanceof HTMLTextAreaElement) return field.value !== field.defaultValue
    if (field instanceof HTMLSelectElement) {
      const options = Array.from(field.options)
      const before = options.some((option) => option.defaultSelected)
      return options.some((option, index) => option.selected !== (before ? option.defaultSelected : !field.multiple && index === 0))
    }
    return field instanceof HTMLElement && field.isContentEditable && field.innerText.trim() !== ''
  }).includes(true)
}
