import { showError } from '../../ui/toast/index.ts'

/** Fails, once the person was told, when nothing was copied: what confirms the copying then says nothing. */
export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
  } catch (cause) {
    showError('Couldn’t copy the text', { cause })
    throw cause
  }
}
