import { createMultibyteEncoder } from '@exodus/bytes/multi-byte.js'
import { createSinglebyteEncoder } from '@exodus/bytes/single-byte.js'
import { expect, test } from 'vitest'
import { decodeFileText, encodeFileText, isSaveableEncoding } from './file-text.ts'

const bytesIn = (encoding: string, text: string): Uint8Array =>
  (/^(?:koi8|windows)/.test(encoding) ? createSinglebyteEncoder(encoding) : createMultibyteEncoder(encoding))(text)

test.each([
  ['shift_jis', '吾輩は猫である。名前はまだ無い。\nどこで生れたかとんと見当がつかぬ。'],
  ['shift_jis', 'id,名前\n1,カフェラテ\n2,ほうじ茶'],
  ['euc-jp', '吾輩は猫である。名前はまだ無い。\nどこで生れたかとんと見当がつかぬ。'],
  ['euc-kr', '동해 물과 백두산이 마르고 닳도록\n하느님이 보우하사 우리나라 만세'],
  ['euc-kr', '똠방각하, name: 김철수'],
  ['gb18030', '道可道，非常道；名可名，非常名。他说：“你好！”——然后走了……'],
  ['gb18030', 'name,城市\n1,北京\n2,上海'],
  ['big5', '道可道，非常道；名可名，非常名。無名天地之始，有名萬物之母。'],
  ['big5', '第1章 開始'],
  ['windows-1251', 'Все счастливые семьи похожи друг на друга, каждая несчастливая семья несчастлива по-своему.'],
  ['windows-1251', 'СЪЕШЬ ЕЩЁ ЭТИХ МЯГКИХ ФРАНЦУЗСКИХ БУЛОК'],
  ['windows-1251', 'имя,город\n1,Юхнов\n2,Нюхча'],
  ['koi8-r', 'Все счастливые семьи похожи друг на друга, каждая несчастливая семья несчастлива по-своему.'],
  ['koi8-r', 'ПОВЕСТКА ДНЯ: 1. Отчёт о концерте. 2. Выбор нового зала.'],
  ['windows-1252', 'I don’t know, it’s 20°C outside. “Well,” she said – “it’s fine.”'],
  ['windows-1252', '20°C'],
  ['windows-1252', 'It’s Ann’s “book”.'],
  ['windows-1252', '© 2024 Müller'],
  ['windows-1252', 'Über Öl: Fährt der Zug nach Köln? Größe, Straße, schön.'],
  ['windows-1252', 'Où est passé le garçon ? Il a déjà mangé à l’hôtel, près de la forêt. Ça coûte 5 €.'],
  ['windows-1252', 'El niño comió piña; ¿cuánto costó? ¡Qué año!'],
] as const)('a file in %s is read correctly, but read-only: %s', (encoding, text) => {
  expect(decodeFileText(bytesIn(encoding, text))).toEqual({ encoding, saveable: false, text })
})

test.each(['utf-8', 'utf-16le', 'utf-16be'] as const)(
  'a file in %s is saved with exactly its bytes, including its byte order mark',
  (encoding) => {
    for (const text of ['\uFEFFGrüße, 你好, 👋🏽\r\n', '\uFEFFplain\n', '\uFEFF']) {
      const bytes = encodeFileText(text, encoding)
      expect(decodeFileText(bytes)).toEqual({ encoding, saveable: true, text })
      expect(encodeFileText(text.slice(1), encoding)).toEqual(encoding === 'utf-8' ? bytes.subarray(3) : bytes)
    }
    // Half an emoji, which strict decoders reject.
    expect(decodeFileText(encodeFileText('a\uD83D', encoding))).toMatchObject({ saveable: true, text: expect.stringMatching(/a\uFFFD$/) })
  },
)

test('UTF-16 without a byte order mark is read, but read-only', () => {
  const marked = encodeFileText('Grüße an alle\r\n', 'utf-16be')
  expect(decodeFileText(marked.subarray(2))).toEqual({ encoding: 'utf-16be', saveable: false, text: 'Grüße an alle\r\n' })
  expect(decodeFileText(Buffer.from('one.txt\0two.txt\0'))).toMatchObject({ encoding: 'utf-8', saveable: true })
})

test('encodings whose bytes could pass for UTF-8 or UTF-16 are read, but read-only', () => {
  const jis = Buffer.from('Re: \x1b$B$3$s$K$A$O\x1b(B!\r\n')
  expect(decodeFileText(jis)).toEqual({ encoding: 'iso-2022-jp', saveable: false, text: 'Re: こんにちは!\r\n' })
  for (const log of ['\x1b(B\x1b[mdone\n', 'ä \x1b$B$3\x1b(B\n'])
    expect(decodeFileText(Buffer.from(log))).toEqual({ encoding: 'utf-8', saveable: true, text: log })

  const codes = (text: string) => Array.from(text, (character) => character.codePointAt(0)!)
  for (const text of ['\uFEFFGrüße, 你好 👋', 'plain\n']) {
    const little = Buffer.from(Uint32Array.from(codes(text)).buffer)
    expect(decodeFileText(little)).toEqual({ encoding: 'utf-32le', saveable: false, text })
    expect(decodeFileText(Buffer.from(little).swap32())).toEqual({ encoding: 'utf-32be', saveable: false, text })
    expect(decodeFileText(little.subarray(0, -1), true).text).toBe(text.replace(/.$/su, ''))
  }
})

test('the beginning of a file is read without an incomplete last character', () => {
  const [utf8, utf16] = [encodeFileText('añ', 'utf-8').subarray(0, 2), encodeFileText('ab', 'utf-16le').subarray(0, 5)]
  expect(decodeFileText(utf8, true)).toEqual({ encoding: 'utf-8', saveable: true, text: 'a' })
  expect(decodeFileText(utf8)).toEqual({ encoding: 'windows-1252', saveable: false, text: 'aÃ' })
  expect(decodeFileText(utf16, true)).toEqual({ encoding: 'utf-16le', saveable: true, text: '\uFEFFa' })
  expect(decodeFileText(utf16)).toEqual({ encoding: 'utf-16le', saveable: false, text: '\uFEFFa\uFFFD' })
  expect(decodeFileText(Uint8Array.of(0xff))).toMatchObject({ encoding: 'windows-1252', text: 'ÿ' })
  expect(decodeFileText(new Uint8Array())).toEqual({ encoding: 'utf-8', saveable: true, text: '' })
})

test.each(['Ещё одна строка', '東京の天気', '오늘 날씨가', 'Été à Orléans, près du café'])(
  '%s is recognised even if its first character is cut',
  (text) => {
    const bytes = encodeFileText(text, 'utf-8').subarray(1)
    expect(decodeFileText(bytes)).toMatchObject({ encoding: 'utf-8', saveable: false, text: expect.stringContaining(text.slice(1)) })
  },
)

test('any byte sequence can be read, and what counts as saveable is saved unchanged', () => {
  let seed = 7
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  for (let run = 0; run < 3000; run++) {
    const marks = [[], [0xff, 0xfe], [0xfe, 0xff], [0xef, 0xbb, 0xbf]][random(4)]
    const bytes = Uint8Array.from([...marks, ...Array.from({ length: random(12) }, () => random([128, 256][random(2)]))])
    const { encoding, saveable, text } = decodeFileText(bytes)
    expect(saveable && isSaveableEncoding(encoding) ? encodeFileText(text, encoding) : bytes).toEqual(bytes)
  }
})
