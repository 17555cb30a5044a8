export const isDictatingIn = (window: Element): boolean => window.querySelector('[data-dictating]') !== null

/** What the person may have begun below the messages: a reply, or the answer to a question. */
const FIELDS = '[data-composer-column] :is([contenteditable=true], textarea)'
const ATTACHMENTS = '[data-composer-column] [data-slot=composer-attachments]'

/** Whether a chat's small window holds something that the person hasn't sent yet. */
export function hasUnsentWords(chatId: string): boolean {
  const window = document.querySelector(`[data-compose-window=${CSS.escape(chatId)}]`)
  if (!window) return false
  const words = Array.from(window.querySelectorAll(FIELDS), (field) =>
    field instanceof HTMLTextAreaElement ? field.value : field.textContent,
  )
  return words.some((each) => each.trim() !== '') || window.querySelector(ATTACHMENTS) !== null || isDictatingIn(window)
}
