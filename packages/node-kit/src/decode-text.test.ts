import { expect, test } from 'vitest';
import { decodeText } from './decode-text.ts';

test('text is decoded by its bytes, and by the language of the system where they leave it open', async () => {
  const cases: [hex: string, locale: string, text: string, encoding: string][] = [
    ['efbbbf c3a9', 'en-US', 'é', 'utf-8'],
    ['fffe e900', 'en-US', 'é', 'utf-16le'],
    ['feff 00e9', 'en-US', 'é', 'utf-16be'],
    ['47 72 f6df 65 3b 80', 'de-DE', 'Größe;€', 'windows-1252'],
    // Valid in both encodings.
    ['47 72 f6df 65', 'de-DE', 'Größe', 'windows-1252'],
    [
      '4bf6702070e52049434120c5686ce96e3b2d32332c3530',
      'en-US',
      'Köp på ICA Åhlén;-23,50',
      'windows-1252',
    ],
    [
      '436166e9209620937370656369616c942ca332332e3530',
      'en-US',
      'Café – “special”,£23.50',
      'windows-1252',
    ],
    ['bf4375e16e746f3f20a14de173210a4d75f16f7a', 'en-US', '¿Cuánto? ¡Más!\nMuñoz', 'windows-1252'],
    ['446f73652028b54c290a35', 'en-US', 'Dose (µL)\n5', 'windows-1252'],
    ['aff3b3e620a3f3649f3b313233342c3530', 'en-US', 'Żółć Łódź;1234,50', 'windows-1250'],
    ['4b7281676520677294e165723b4b946c6e', 'de-DE', 'Krüge größer;Köln', 'cp850'],
    ['4368616973652062726f6482652085206c27827482', 'en-US', "Chaise brodée à l'été", 'cp850'],
    ['c4d0 2c c5ae', 'zh-CN', '男,女', 'gb18030'],
    ['50b361746e6f9ce6206b617274b9', 'en-US', 'Płatność kartą', 'windows-1250'],
    [
      '313ba67769ea746f73b36177612047b1736b610a323b4a61b62c20bc72f364b36f',
      'en-US',
      '1;Świętosława Gąska\n2;Jaś, źródło',
      'iso-8859-2',
    ],
    [
      '4a6de96e6f3b50f8ed6a6d656eed0a4d696c6fb93b44766ff8e16b0aa9e1726b613bc865726ee1',
      'en-US',
      'Jméno;Příjmení\nMiloš;Dvořák\nŠárka;Černá',
      'iso-8859-2',
    ],
    [
      '496d69a93b526f6b0a9d756b61737a20bda288863b313739310a977769a9746f73886177613b31383138',
      'en-US',
      'Imię;Rok\nŁukasz Żółć;1791\nŚwiętosława;1818',
      'cp852',
    ],
    ['d4e0ece8ebe8ff3bc8e2e0edeee2e0', 'en-US', 'Фамилия;Иванова', 'windows-1251'],
    ['c5f0feedf5ecef3bcddfeaeff2', 'en-US', 'Επώνυμο;Νίκος', 'windows-1253'],
    ['eef9e9eee43be3e9f8e4', 'en-US', 'משימה;דירה', 'windows-1255'],
    ['c7e1c7d3e33bc7e1e3cfede4c9', 'en-US', 'الاسم;المدينة', 'windows-1256'],
    ['8e8196bc3b8f5a8f8a3b938c8b9e9373', 'en-US', '氏名;住所;東京都', 'shift_jis'],
    ['c0ccb8a73bb1e8b9cebcf6', 'en-US', '이름;김민수', 'euc-kr'],
    ['a96da6573bb3afacfcacc2', 'en-US', '姓名;陳美玲', 'big5'],
    // Programs cut long fields without regard to characters.
    [
      'c8d5c6da3bd5aad2aa3bbdf0b6ee0a30332d30323bb3accad0cffbb73b2d3234380a30332d30333bb6fed4c2b7ddb9a4d7ca3b31323835300a30332d30343bb5e7b7d1bdc9c4c93b2d3733',
      'en-US',
      '日期;摘要;金额\n03-02;超市消�;-248\n03-03;二月份工资;12850\n03-04;电费缴纳;-73',
      'gb18030',
    ],
    ['4bc3b66c6e3b4dc3bc6c6c65723b4772c36e', 'en-US', 'Köln;Müller;Gr�n', 'utf-8'],
  ];
  for (const [hex, locale, text, encoding] of cases) {
    const bytes = Buffer.from(hex.replaceAll(' ', ''), 'hex');
    expect.soft(await decodeText(bytes, locale), hex).toMatchObject({ text, encoding });
  }
});

test('a text that makes sense in several encodings names them', async () => {
  const turkish = Buffer.from('41643bde656869720a4179fe653bdd7a6d6972', 'hex');
  expect((await decodeText(turkish, 'en-US')).otherEncodings).toContain('windows-1254');
  expect(await decodeText(turkish, 'tr-TR')).toMatchObject({ text: 'Ad;Şehir\nAyşe;İzmir' });
});
