import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Text } from './Text.tsx'

test('a program is not shown as a document, whatever marks its name holds', () => {
  const name = 'lønnsliste\u202efdp.exe'
  const drawn = renderToStaticMarkup(<Text>v{2} · {name} <b>ny</b></Text>)
  expect(drawn).toContain('>v2 · lønnslistefdp.exe <b>ny</b></span>')
})
