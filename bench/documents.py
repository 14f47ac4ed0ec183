"""Lines of orders.xml as rows, as people write it by hand."""

import xml.etree.ElementTree as tree
out = open("python.out", "w")
for event, element in tree.iterparse("orders.xml"):
    if element.tag == "id":
        order = element.text
    elif element.tag == "line":
        product, quantity, price = (part.text for part in element)
        out.write("%s,%s,%.2f\n" % (order, product, int(quantity) * float(price)))
    elif element.tag == "order":
        element.clear()
