import { showError } from '../../../../kit/ui/toast/index.ts'

/** Copies a text. After an error, tells the person and throws, so that the button doesn't confirm it. */
export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
  } catch (cause) {
    showError('Couldn’t copy the text', { cause })
    throw cause
  }
}
