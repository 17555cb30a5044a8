import { formatNumber } from '../../../kit/tools/format-number.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { appendDictatedText, appendDictatedTextWithin } from './dictated-text.ts'
import { useDictation, type DictationSession } from './session/use-dictation.ts'

type DictatedText = {
  value: string
  onChange: (value: string) => void
  surface: string
  maxLength?: number
  /** Changes the text where it is stored, for words that arrive after the field has closed. */
  changeStored?: (change: (text: string) => string) => Promise<unknown>
}

/** Dictation into a plain text field. The words are added to the end of its current text. */
export const useDictatedText = ({ changeStored, maxLength, onChange, surface, value }: DictatedText): DictationSession =>
  useDictation({
    surface,
    ...(changeStored && { onLateText: (words, instead) => changeStored((text) => appendDictatedText(text, words, instead)) }),
    onText(words, instead) {
      const whole = appendDictatedText(value, words, instead)
      if (maxLength === undefined || whole.length <= maxLength) return onChange(whole)
      const { text, trimmed } = appendDictatedTextWithin(value, words, maxLength)
      onChange(text)
      if (trimmed)
        toast.info('Some of what you said didn’t fit', {
          description: `This box holds up to ${formatNumber(maxLength)} characters, so the rest was left out.`,
        })
    },
  })
