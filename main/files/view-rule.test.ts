import { expect, test } from 'vitest'
import { isRefusedByName } from './view-rule.ts'

test.each<[NodeJS.Platform, string, string[], string[]]>([
  ['linux', '/home/ada/.config/Tesselwick', ['/home/ada/.config/Tesselwick', '/home/ada/x/../.config/Tesselwick/keys'], ['2/keys']],
  [
    'darwin',
    '/Users/Zoë/Library/Tesselwick',
    ['/users/ZOE\u0308/library/tesselwick/keys', '/System/Volumes/Data/Users/Zoë/Library/Tesselwick/keys', '/Work/.te\u017f\u017felwick/a'],
    ['-old/keys', '/../Fonts/a'],
  ],
  [
    'win32',
    'C:\\Users\\Ada\\AppData\\Roaming\\Tesselwick',
    ['\\\\?\\c:\\users\\ada\\AppData\\Roaming\\Tesselwick\\keys', 'C:/Users/Ada/AppData/Roaming/Tesselwick./keys'],
    [' old\\keys', '\\..\\Other'],
  ],
])('on %s, the app’s own data in %s is refused however it is spelled', (platform, own, refused, beside) => {
  const rule = { refused: [own], viewable: [], work: [] }
  expect(refused.filter((place) => !isRefusedByName(place, rule, platform))).toEqual([])
  expect(beside.filter((end) => isRefusedByName(own + end, rule, platform))).toEqual([])
})
