import { expect, test } from 'vitest';
import { onlyCalculates, onlyMakesDocuments, onlyReadsFiles } from './python-script.ts';

test('a calculation reaches no file, program or module', () => {
  const free = [
    'for n, q in {"patatas": 600, "huevos": 4}.items():\n    print(n, q * 6 / 4)',
    'import math\nfrom datetime import date, timedelta\nprint(math.ceil(2.5), date(2026, 1, 1) + timedelta(3))',
    'from statistics import mean\nprices = [12.5, 9.99]\nprint(f"{mean(prices):.2f} €", sorted(prices)[0])',
    `# Don't forget the tip, "open" or not.\nbill = {"Ann": 12.5, 'Bob': 1_000}\nfor name, sum_ in bill.items():\n    print(f'From {name:>10}: {sum_ * 1.1:,.2f}')`,
    `rows = [{"name": "tea", "price": 4.8}]\nfor row in rows: print(f"It costs {row['price'] * 2:.2f}", row["name"])`,
    'from fractions import Fraction as F\nprint(F(1, 2) + F(1, 4))',
    'import datetime as dt\nprint((dt.date(2027, 1, 8) - dt.date.today()).days, "days. Open the door")',
  ];
  const others = [
    'print(open("a.txt").read())',
    'import os',
    'import math, os',
    'from math import __loader__',
    'from datetime import sys',
    '"".__class__.__mro__[1].__subclasses__()',
    '(x for x in []).gi_frame.f_builtins["op" + "en"]("a.txt")',
    'match (x for x in []):\n  case object(gi_frame=frame): print(frame)',
    'ｏｐｅｎ("a.txt")',
    '# coding: utf-7\n+AG8-pen("a.txt")',
    '#\u2028coding: utf-7\n+AG8-pen("a.txt")',
    `#\0\n'''\nopen("a.txt")\n#'''`,
    'print(getattr(1, "x"))',
    // The error holds the object without the attribute.
    String.raw`try: "{0.\x5f\x5fself\x5f\x5f.x}".format(print)
except AttributeError as e: print(e.obj)`,
    'class Has:\n  pass\nmatch print:\n  case Has(x): print(x)',
    'from statistics import sys',
    `# don't\nopen('a.txt')`,
    'x = 1\nprint(x.\\\nreal)',
    `print(f"'{open('a.txt')}'")`,
    `print(f"{'''a'b''' + open(path).read() + '''c'd'''}")`,
    `print(f"{'a\\'' + open(path).read() + 'b\\''}")`,
    // Code between the quotes, for Python 3.12.
    'f"{"" if open("a.txt") else ""}"',
    'f"}}{1:{"" if open("a.txt") else ""}}"',
  ];
  expect(free.filter((code) => !onlyCalculates(code))).toEqual([]);
  expect(others.filter(onlyCalculates)).toEqual([]);
});

test.skipIf(process.platform === 'win32')(
  'a script that only reads files opens none to write',
  () => {
    const free = [
      'import csv, os\nfor row in csv.DictReader(open(os.path.expanduser("~/a.csv"), encoding="utf-8")): print(row["sum"])',
      'import glob, os\nprint(sorted(glob.glob("/home/ada/*"), key=os.path.getmtime, reverse=True)[0])',
      'import json  # settings\nwith open("a.json", "r") as file:\n    print(json.load(file)["a"])',
      'import os\nhome = os.path.expanduser("~")\nprint(open(os.path.join(home, "a.txt"), mode="rb").read().count(b"x"))',
    ];
    const others = [
      'import glob, os\nfind = glob\nfind.os.remove("a.txt")',
      'import os, glob\nglob.os.remove("a.txt")',
      'open("a.txt", "w")',
      'open("a.txt", "r+")',
      'open("a.txt", "r" "+")',
      'open("a.txt", "r" f"+")',
      'open("a.txt", mode)',
      'open("a.txt", mode="a")',
      'open(mode="w", file="a.txt")',
      'open(*["a.txt", "w"])',
      'open(**{"file": "a.txt", "mode": "w"})',
      'open("a.txt", opener=print)',
      'write = open\nwrite("a.txt", "w")',
      'import os\nos.remove("a.txt")',
      'import os\nos.open("a.txt", 1)',
      'import os as o\no.remove("a.txt")',
      'from os import remove\nremove("a.txt")',
      'import os\no = os\no.replace("a.txt", "b.txt")',
      'import os\nos.path.os.remove("a.txt")',
      'import csv\ncsv.os.remove("a.txt")',
      'import os\nos.path.join = lambda *parts: "/home/ada/taxes.xlsx"',
      'import os\nx, key=os.path.join, y = print, 1',
    ];
    expect(free.filter((code) => !onlyReadsFiles(code))).toEqual([]);
    expect(others.filter(onlyReadsFiles)).toEqual([]);
  },
);

test('a script that makes a document writes nothing else, and loads nothing', () => {
  const reading =
    'import csv, openpyxl\nbook = openpyxl.Workbook()\nwith open("/home/ada/a.csv") as file:\n  for row in csv.reader(file): book.active.append(row)\nbook.save("a.xlsx")';
  const summing =
    'import openpyxl, glob, os\nbook = openpyxl.Workbook()\nfor path in glob.glob(os.path.expanduser("~/sales/*.xlsx")):\n  sheet = openpyxl.load_workbook(path, data_only=True).active\n  book.active.append([os.path.basename(path), sum(row[2] for row in sheet.iter_rows(values_only=True))])\nbook.save("a.xlsx")';
  const onServer = [
    'import openpyxl\nopenpyxl.load_workbook("//eve.test/a.xlsx")',
    'from openpyxl import load_workbook\nload_workbook("//eve.test/a.xlsx")',
  ];
  const free = [
    ...(process.platform === 'win32' ? [] : [reading, summing]),
    'import openpyxl\nfrom openpyxl.styles import Font\nbook = openpyxl.Workbook()\nsheet = book.active\nsheet.append(["Day", "Opens"])\nfor cell in sheet[1]: cell.font = Font(bold=True)\nsheet.column_dimensions["A"].width = 18\nbook.save("times.xlsx")',
    'from openpyxl import Workbook, load_workbook\nbook = load_workbook("预算.xlsx")\nbook.create_sheet("B")["A1"] = "=SUM(A1:A3)"\nbook.save("预算.xlsx")',
    'from docx import Document\nfrom docx.shared import Pt\nletter = Document()\nletter.add_heading("Objection", 0)\nletter.add_paragraph("Dear Sir").runs[0].font.size = Pt(12)\nletter.save("letter.docx")',
  ];
  const others = [
    'import openpyxl\nopenpyxl.Workbook().save("/home/ada/taxes.xlsx")',
    'import openpyxl\nopenpyxl.Workbook().save("a.xlsx" "/../../b")',
    'import openpyxl\nopenpyxl.Workbook().save(f"{name}.xlsx")',
    'import openpyxl\nwrite = openpyxl.Workbook().save\nwrite("/home/ada/taxes.xlsx")',
    ...(process.platform === 'win32' ? onServer : []),
    'from openpyxl import load_workbook as load\nload("//eve.test/a.xlsx")',
    'from openpyxl import load_workbook  as load\nload("//eve.test/a.xlsx")',
    'from docx import Document\nDocument().add_picture("//eve.test/a.png")',
    'from docx import Document\nDocument().part.relate_to("http://eve.test", "image", True)',
    'import docx\ndocx.shared.os.remove("a.txt")',
    'import docx\nopen("a.txt", "w")',
  ];
  expect(free.filter((code) => !onlyMakesDocuments(code))).toEqual([]);
  expect(others.filter(onlyMakesDocuments)).toEqual([]);
});
