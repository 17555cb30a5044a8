/*
 * Shows a refused folder as a toast, where the tone picks the toast method.
 */
import { toast } from '../../../kit/ui/toast/index.ts'
import { refusalToast } from './destination-words.ts'

export function showRefusal(refused: Parameters<typeof refusalToast>[0]): void {
  const { description, title, tone } = refusalToast(refused)
  toast[tone](title, { description })
}
