/** `words` are what people may search for. */
export type EmojiCategory = { label: string; words: string; emoji: readonly string[] }

/**
 * Each must be written exactly as in the categories, including the invisible variation selector in
 * ❤️, or the two would count as different reactions.
 */
export const quickReactionEmoji = ['👍', '❤️', '😂', '🔥', '👏', '🙏'] as const

/**
 * The lines are joined by one space and split at each space. Emoji must therefore be parted by
 * exactly one: a double space, or one at the end of a line, would add an empty entry.
 */
const category = (label: string, words: string, ...lines: string[]): EmojiCategory => ({
  label,
  words,
  emoji: lines.join(' ').split(' '),
})

/**
 * The order here is the order in the picker. The labels serve as React keys in the grid, so each
 * may stand only once.
 */
export const emojiCategories: readonly EmojiCategory[] = [
  category(
    'Smil',
    'smil glad le latter fjes smile happy laugh face',
    '😀 😃 😄 😁 😆 😅 😂 🤣 🙂 🙃 😉 😊 😇 🥰 😍 🤩 😘 😗 😚 😙 🥲 😋 😛 😜 🤪 😝 🤑 🤗 🤭 🤫 🤔 🫡 🤐 🤨 😐 😑 😶 🫥 😏 😒 🙄 😬 🤥 😌 😔 😪',
    '🤤 😴 😷 🤒 🤕 🤢 🤮 🥵 🥶 🥴 😵 🤯 🤠 🥳 🥸 😎 🤓 🧐 😕 🫤 😟 🙁 ☹️ 😮 😯 😲 😳 🥺 🥹 😦 😧 😨 😰 😥 😢 😭 😱 😖 😣 😞 😓 😩 😫 🥱 😤 😡',
    '😠 🤬 😈 👿 💀 ☠️ 💩 🤡 👻 👽 🤖',
  ),
  category(
    'Hender',
    'hender tommel klapp hilsen ok hand thumbs clap wave',
    '👍 👎 👊 ✊ 🤛 🤜 👏 🙌 🫶 👐 🤲 🤝 🙏 ✌️ 🤞 🫰 🤟 🤘 🤙 👈 👉 👆 👇 ☝️ 👋 🤚 🖐️ ✋ 🖖 💪 🫵 ✍️ 💅 🤳',
  ),
  category(
    'Hjerter',
    'hjerte kjærlighet heart love',
    '❤️ 🧡 💛 💚 💙 💜 🖤 🤍 🤎 💔 ❤️‍🔥 ❤️‍🩹 ❣️ 💕 💞 💓 💗 💖 💘 💝 💟',
  ),
  category(
    'Ting',
    'ild stjerne fest gave sjekk kryss fire star party gift check cross rocket',
    '🔥 ⭐ 🌟 ✨ 💫 ⚡ 💥 🎉 🎊 🎁 🏆 🥇 🎯 🚀 ✅ ❌ ❗ ❓ 💯 💤 👀 💬 🗨️ 💭 🔔 🔕 📌 📎 🔗 🔒 🔓 🔑 🧭 📈 📉 💡 🛠️ ⚙️ 🧪 🧯 🚨 🕐 ⏰ ⏳',
  ),
  category(
    'Mat og natur',
    'kaffe øl pizza kake sol regn snø tre blomst food coffee beer sun rain',
    '☕ 🍵 🍺 🍻 🥂 🍕 🍔 🍟 🌮 🍣 🍩 🍰 🎂 🍎 🍌 🍇 🍓 🥑 🌞 🌧️ ⛈️ ❄️ 🌈 🌊 🌲 🌸 🌻 🍀 🐶 🐱 🐭 🐻 🐼 🦊 🐝 🦋',
  ),
  category(
    'Transport',
    'bil lastebil pakke levering fly skip transport truck package delivery plane ship',
    '🚗 🚕 🚚 🚛 🚜 🚲 🛵 🏍️ ✈️ 🚁 🚢 ⛵ 🚂 🚆 📦 📮 🏷️ 🧾 📋 🗂️ 📁',
  ),
]

/** An empty query admits every category. */
export function searchEmoji(query: string): readonly EmojiCategory[] {
  const text = query.trim().toLowerCase()
  // Matches any part of the whole words string, so "klap" finds the hands, while two words match
  // only if they stand side by side in that order. A hit shows the entire category.
  return emojiCategories.filter(({ label, words }) => words.includes(text) || label.toLowerCase().includes(text))
}

/** What was picked since the page was opened, newest first. */
let recent: readonly string[] = []

/**
 * Each pick replaces the array and leaves the old one as it was, so a grid that took it on opening
 * keeps its order.
 */
export const recentEmoji = () => recent

export function rememberEmoji(emoji: string): void {
  // With [a, b, c], picking b gives [b, a, c]. A new emoji on a full list pushes out the oldest.
  recent = [emoji, ...recent.filter(one => one !== emoji)].slice(0, 16)
}
