/** A phone number in international form, Norwegian unless it says otherwise; '' when it can't be one. */
export function normalizePhone(text: string): string {
  let number = text.trim().replace(/[\s().-]/g, '').replace(/^00/, '+')
  if (/^\d{8}$/.test(number)) number = `+47${number}`
  else if (number.startsWith('0')) number = `+47${number.replace(/^0+/, '')}`
  else if (/^\d+$/.test(number)) number = `+${number}`
  return /^\+[1-9]\d{6,14}$/.test(number) ? number : ''
}
