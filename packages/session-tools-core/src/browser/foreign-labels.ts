/**
 * What the English patterns of `guards.ts` look for, as pages in the other languages of the application say it. Words
 * are joined there, so parts of words count, except in common ones that mean something else: "Ankündigung",
 * "bezpłatnie".
 */
const oneOf = (texts: Record<string, string>) => new RegExp(Object.values(texts).join('|'), 'iu');

export const FOREIGN_RISKY_ACTION_RE = oneOf({
  de: 'kaufen|zur kasse|bestellen|(?<!\\p{L})(?:be|ein|aus|zurück)?zahlen|zahlung|löschen|entfernen|überweis|bestätig|abonnier|(?<!an)kündig|stornier|abbrechen|buchen|reservier|registrier|absenden',
  es: 'comprar|pagar|(?:hacer|realizar|tramitar) (?:el )?pedido|(?<!pr)eliminar|borrar|transferir|retirar|depositar|confirmar|suscri|cancelar|reservar|registrar|enviar',
  hu: 'vásárl(?!ó)|megvesz|fizet|megrendel|töröl|törlés|eltávolít|utalás|megerősít|feliratkoz|lemondás|mégse|(?<!össze)foglalás|regisztrál|küldés',
  pl: '(?<!\\p{L})kup(?!\\p{L})|kupuj|płac|(?<!bez)płat|zapła|zamów|zamawiam|usuń|przelew|przelej|potwierdź|subskry|anuluj|rezerwuj|zarejestruj|wyślij',
  uk: 'купити|придбати|(?<!без)оплат|(?<!бе)сплат|замовити|видалити|переказ|підтверд|підписатися|скасувати|забронювати|зареєструватися|надіслати',
  ja: '購入|注文|支払|削除|送金|振込|確定|(?<!を)確認|登録|解約|キャンセル|予約|送信|申し込',
  zh: '购买|下单|付款|支付|结算|删除|移除|转账|提现|充值|确认|订阅|取消|预订|注册|提交',
});

export const FOREIGN_CREDENTIAL_FIELD_RE = oneOf({
  de: 'passwort|kennwort|kartennummer|prüfnummer|sicherheitscode',
  es: 'contraseña|número de tarjeta|código de seguridad',
  hu: 'jelszó|kártyaszám|biztonsági kód',
  pl: 'hasło|numer karty|kod zabezpieczający',
  uk: 'пароль|номер картки|код безпеки',
  ja: 'パスワード|暗証番号|カード番号|セキュリティコード',
  zh: '密码|卡号|安全码|验证码',
});
